import { FIELD_CACHE_CELL_SPACING } from '#engine';

// Where the field is known. The cavity is covered by 128 voxels along each axis, but every field and the whole
// observer are even about the centre on each axis and unchanged when axes are swapped. One octant, and of that
// only the sorted sixth, therefore says everything; the rest is read through mirrors.

/** Half the edge of the covered cube, in cavity radii: the cavity and a margin of five voxels. */
export { FIELD_CACHE_HALF_EXTENT } from '#engine';
/** Voxels along each axis of the cavity. */
export const FIELD_CACHE_RESOLUTION = 128;
/** Distance between neighbouring voxels, in cavity radii. */
export const FIELD_CACHE_VOXEL_SIZE = FIELD_CACHE_CELL_SPACING;

/** Voxels of the octant along each axis. */
export const OCTANT_VOXELS = FIELD_CACHE_RESOLUTION / 2;
/**
 * Nodes of the octant along each axis. Node n lies n - 0.5 voxels from the centre: node 0 mirrors node 1 across
 * the centre plane, so that filtered reads are right up to the plane.
 */
export const OCTANT_NODES = OCTANT_VOXELS + 1;

/**
 * A ball-shaped volume shows nothing beyond the cavity's radius, but what it shows has drifted in from around it.
 * History is kept up to here and read up to a filter's width before, in voxels from the centre: twelve more than can
 * be seen, which no display tells from all.
 */
export const BALL_KEPT_VOXELS = 70.4;
export const BALL_READ_VOXELS = 68.6;
