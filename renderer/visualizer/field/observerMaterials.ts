import {
  clamp,
  dot,
  Fn,
  float,
  int,
  max,
  min,
  mix,
  mrt,
  pow,
  property,
  step,
  uniform,
  vec4,
} from 'three/tsl';
import { type Node, type NodeMaterial, Vector2 } from 'three/webgpu';
import type { KernelTable } from '../gpu/gpuKernel';
import type { StoredTextureNode } from '../gpu/gpuTable';
import { createExactMaterial } from '../gpu/offscreenPass';
import { sortAxes, unsortAxes } from './axisOrder';
import { FIELD_CACHE_VOXEL_SIZE } from './fieldCacheGrid';
import { createObserverReader, OBSERVER_PLANES, type ObserverState, readAtlasNode } from './observerAtlas';
import {
  normalizeObserverDirection,
  resolveObserverDirection,
  rotateObserverDirection,
  seedObserverDirection,
} from './observerDirection';
import { decodeResolvedField, type ResolvedField } from './resolvedField';
import { triplePlaceNode } from './sortedPlaces';

/** What one step of the observer depends on besides the fields; set before each draw. */
export function createObserverUniforms(radius: Node<'float'>) {
  return {
    radius,
    seedDirection: uniform(new Vector2(1, 0)),
    /** Between the previous and the newest field: where this step begins and ends. */
    previousFieldMix: uniform(0),
    currentFieldMix: uniform(1),
    /** How far all steps taken at once move geometry and light towards the field. */
    geometryBlend: uniform(0),
    radianceBlend: uniform(0),
    /** How far each of them turns a colour at most, and how many there are. */
    phaseBlend: uniform(0),
    mergedSteps: uniform(1),
    /** How far from the centre there is history, in voxels. */
    historyRadius: uniform(0),
  };
}
type ObserverUniforms = ReturnType<typeof createObserverUniforms>;

/** 1 for what is above 0, else 0. */
const isPositive = (value: Node<'float'>) => float(1).sub(step(value, 0));

/** The resolved field around a node of the octant: voxels are stored sorted, and node 0 mirrors node 1. */
function createFieldReader(node: Node<'vec3'>) {
  const { sorted, rank } = sortAxes(max(node.sub(1), 0));
  const place = triplePlaceNode(int(sorted.x), int(sorted.y), int(sorted.z)).toVar();
  const side = min(node, 1).mul(2).sub(1).toVar();
  return {
    place,
    /** Gives a topology vector's slopes back to the node's own axes. */
    orient: (topology: Node<'vec4'>) => vec4(topology.x, unsortAxes(topology.yzw, rank).mul(side)),
  };
}

/** Where the field is nearly flat its surface seems endlessly far; a half float must still hold that. */
const FARTHEST_DISTANCE = 60_000;

function createStateMaterial(name: string, compute: () => ObserverState): NodeMaterial {
  const geometry = property('vec4', OBSERVER_PLANES[0]);
  const appearance = property('vec4', OBSERVER_PLANES[1]);
  const material = createExactMaterial(
    name,
    Fn(() => {
      const state = compute();
      const distance = clamp(state.signedDistanceWorld, -FARTHEST_DISTANCE, FARTHEST_DISTANCE);
      geometry.assign(vec4(distance, state.surfaceNormal));
      appearance.assign(state.appearance);
      return geometry;
    })(),
  );
  material.mrtNode = mrt({ geometry, appearance });
  return material;
}

/** Starts an observer from the newest field alone. */
export function createObserverSeedMaterial(
  field: KernelTable,
  uniforms: ObserverUniforms,
  useWebGL: boolean,
) {
  return createStateMaterial('TesselCymaticObserverSeedMaterial', () => {
    const { place, orient } = createFieldReader(readAtlasNode(useWebGL));
    const resolved: ResolvedField = [
      orient(field.read(place, 0)).toVar(),
      field.read(place, 1),
      field.read(place, 2),
    ];
    const seen = decodeResolvedField(resolved, uniforms.radius);
    const isValid = isPositive(seen.geometryValidity);
    const direction = seedObserverDirection({ ...seen, seedDirection: uniforms.seedDirection });
    return {
      signedDistanceWorld: seen.signedDistanceWorld.mul(isValid),
      surfaceNormal: seen.surfaceNormal.mul(isValid),
      appearance: vec4(direction, seen.surfaceSupport, seen.fineDetailAuthority),
    };
  });
}

/**
 * Moves an observer by a step: what it saw is fetched from where the surfaces came from, and then blended towards
 * the field. The last step of a bake sees the newest field alone, which spares it half of the reading.
 */
export function createObserverEvolutionMaterial(
  field: KernelTable,
  previousState: readonly [StoredTextureNode, StoredTextureNode],
  uniforms: ObserverUniforms,
  { isLast, useWebGL }: { readonly isLast: boolean; readonly useWebGL: boolean },
) {
  const reader = createObserverReader(previousState);
  const name = isLast
    ? 'TesselCymaticObserverFinalEvolutionMaterial'
    : 'TesselCymaticObserverEvolutionMaterial';
  return createStateMaterial(name, () => {
    const node = readAtlasNode(useWebGL);
    const { place, orient } = createFieldReader(node);
    const newest = [0, 1, 2].map((plane) => field.read(place, plane).toVar());
    const previousTopology = field.readPrevious(place, 0).toVar();
    const startPotential = mix(previousTopology.x, newest[0]!.x, uniforms.previousFieldMix).toVar();
    /** The field at the end of this step. */
    const readEnd = (plane: number) => {
      if (isLast) return newest[plane]!;
      const previous = plane === 0 ? previousTopology : field.readPrevious(place, plane);
      return mix(previous, newest[plane]!, uniforms.currentFieldMix).toVar();
    };
    const [topology, source, organization] = [readEnd(0), readEnd(1), readEnd(2)];
    const oriented = orient(topology).toVar();
    const seen = decodeResolvedField([oriented, source, organization], uniforms.radius);

    const gradient = oriented.yzw;
    const travelled = oriented.x.sub(startPotential).div(dot(gradient, gradient).add(1e-10));
    const origin = node.sub(0.5).add(gradient.mul(travelled).div(FIELD_CACHE_VOXEL_SIZE)).toVar();
    const previous = reader.readPlace(origin, uniforms.historyRadius);
    const previousGeometry = vec4(previous.signedDistanceWorld, previous.surfaceNormal).toVar();
    const previousLook = previous.appearance.toVar();

    // A place without any surface was never seen: there the field is taken over whole.
    const isKnown = isPositive(dot(previousGeometry, previousGeometry));
    const geometryWeight = mix(float(1), uniforms.geometryBlend.mul(seen.geometryValidity), isKnown)
      .mul(isPositive(seen.geometryValidity))
      .toVar();
    const geometry = mix(
      previousGeometry,
      vec4(seen.signedDistanceWorld, seen.surfaceNormal),
      geometryWeight,
    );

    const prior = normalizeObserverDirection(
      previousLook.xy,
      normalizeObserverDirection(uniforms.seedDirection),
    );
    const target = resolveObserverDirection(seen.firstMoment, seen.secondMoment, prior);
    // A turn depends on how clear the target is here, so several turns can only be merged here.
    const stay = max(float(1).sub(uniforms.phaseBlend.mul(target.gate)), 0);
    const turn = float(1).sub(pow(stay, uniforms.mergedSteps));
    return {
      signedDistanceWorld: geometry.x,
      surfaceNormal: geometry.yzw,
      appearance: vec4(
        rotateObserverDirection(prior, target.direction, turn),
        mix(previousLook.z, seen.surfaceSupport, uniforms.radianceBlend),
        mix(previousLook.w, seen.fineDetailAuthority, geometryWeight),
      ),
    };
  });
}
