/*
 * Loads the logo model, merges its meshes into one geometry centred on the origin with a largest
 * side of 1.2, and gives it to a React component. Meshes are copied into world space first, then
 * made alike, merged and fitted. The loaded promise is kept for the whole module, so its callers
 * share one geometry object: changing or disposing it in one place affects the others.
 */
import { useEffect, useState } from 'react';
import { GLTFLoader } from 'three/addons/loaders/GLTFLoader.js';
import { mergeGeometries } from 'three/addons/utils/BufferGeometryUtils.js';
import { BufferGeometry, IcosahedronGeometry, type Mesh, type Object3D, Vector3 } from 'three/webgpu';

const LOGO_MODEL = './glb/Tessel_v2.glb';
const LARGEST_EXTENT = 1.2;

let pendingGeometry: Promise<BufferGeometry> | null = null;

/** Copies every mesh of a model into one space; the model itself stays as it is. */
function extractLogoMeshGeometries(scene: Object3D): BufferGeometry[] {
  // The parts are moved by matrixWorld below, which must first reflect the current positions and
  // scales of the whole tree.
  scene.updateMatrixWorld(true);
  const parts: BufferGeometry[] = [];
  scene.traverse((object) => {
    const { isMesh, geometry, matrixWorld } = object as Mesh;
    const position = isMesh ? geometry?.getAttribute('position') : null;
    if (!position || position.count === 0) return;
    const part = new BufferGeometry();
    part.setAttribute('position', position.clone());
    if (geometry.index) part.setIndex(geometry.index.clone());
    const normal = geometry.getAttribute('normal');
    // Normals whose count differs from the positions can't belong to them, so new ones are
    // computed; either way each part has the same two attributes, as merging requires.
    if (normal?.count === position.count) part.setAttribute('normal', normal.clone());
    else part.computeVertexNormals();
    parts.push(part.applyMatrix4(matrixWorld));
  });
  return parts;
}

/** Centres a shape and brings it to the size in which the idle logo is drawn. */
function fitLogo(geometry: BufferGeometry): BufferGeometry {
  geometry.computeBoundingBox();
  const { min, max } = geometry.boundingBox!;
  const extent = Math.max(max.x - min.x, max.y - min.y, max.z - min.z);
  // Written as a negation so that NaN, from broken positions, is refused along with 0.
  if (!(extent > 0)) {
    geometry.dispose();
    throw new Error('Prepared logo geometry has no spatial extent');
  }
  const center = new Vector3().addVectors(min, max).multiplyScalar(0.5);
  const scale = LARGEST_EXTENT / extent;
  // Moving comes before scaling because the centre is measured in unscaled units: a side from 2 to
  // 6 has centre 4 and scale 0.3, and ends up from -0.6 to 0.6.
  geometry.translate(-center.x, -center.y, -center.z).scale(scale, scale, scale);
  if (!geometry.getAttribute('normal')) geometry.computeVertexNormals();
  geometry.computeBoundingBox();
  geometry.computeBoundingSphere();
  return geometry;
}

export function prepareLogoGeometry(scene: Object3D): BufferGeometry {
  let parts = extractLogoMeshGeometries(scene);
  if (parts.length === 0) throw new Error('Logo scene does not contain mesh triangle geometry');
  // Merging takes parts that all have an index or all lack one, so a single part without one makes
  // the others give theirs up.
  if (parts.some(({ index }) => !index)) {
    parts = parts.map((part) => {
      if (!part.index) return part;
      const separate = part.toNonIndexed();
      part.dispose();
      return separate;
    });
  }
  const merged = mergeGeometries(parts, false);
  for (const part of parts) part.dispose();
  if (!merged?.getAttribute('position')) {
    merged?.dispose();
    throw new Error('Prepared logo geometry is missing position data');
  }
  return fitLogo(merged);
}

/** The idle logo of this page, loaded once; a failed load may be tried again. */
export function loadLogoGeometry(): Promise<BufferGeometry> {
  if (!pendingGeometry) {
    const loading = new GLTFLoader().loadAsync(LOGO_MODEL).then(({ scene }) => prepareLogoGeometry(scene));
    pendingGeometry = loading;
    loading.catch(() => {
      // Forgets only its own failed load, so that the next call starts afresh; those already
      // waiting still get the error from the promise they hold.
      if (pendingGeometry === loading) pendingGeometry = null;
    });
  }
  return pendingGeometry;
}

/** The shape that stands in for a logo that can't be had: a picture of sound needs none. */
const createPlainLogo = () => fitLogo(new IcosahedronGeometry(1, 1));

export function useLogoGeometry(): BufferGeometry | null {
  const [geometry, setGeometry] = useState<BufferGeometry | null>(null);
  useEffect(() => {
    let isMounted = true;
    loadLogoGeometry()
      .catch((error) => {
        console.error('[Tessel render] The idle logo is missing; a plain shape takes its place', error);
        return createPlainLogo();
      })
      .then((loaded) => {
        // Setting state is skipped after unmounting, but the load runs on and stays available to
        // later callers.
        if (isMounted) setGeometry(loaded);
      });
    return () => {
      isMounted = false;
    };
  }, []);
  return geometry;
}
