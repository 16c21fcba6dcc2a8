/*
 * Builds the logo as two meshes over one geometry, an inner body and a slightly larger shell,
 * whose look is computed by node materials. The geometry is cloned and measured first, because
 * both materials need its height range to place their gradients. Colour and intensity stay live:
 * the group's user data holds the same uniform objects that the materials read, so setting them
 * changes both layers without a rebuild. The size, by contrast, is read once, when the group is
 * made.
 */
import {
  clamp,
  float,
  fract,
  max,
  min,
  mix,
  normalView,
  positionLocal,
  positionView,
  pow,
  sin,
  smoothstep,
  sqrt,
  vec3,
} from 'three/tsl';
import {
  AdditiveBlending,
  type BufferGeometry,
  type Color,
  DoubleSide,
  Group,
  Mesh,
  MeshBasicNodeMaterial,
  type Node,
  NormalBlending,
  type UniformNode,
} from 'three/webgpu';
import type { RaymarchUniforms } from './raymarchUniforms';

type IdleLogoUniforms = Pick<
  RaymarchUniforms,
  'uTime' | 'uIdleLogoIntensity' | 'uIdleLogoSize' | 'uIdleLogoColor'
>;

/** Where a logo stands on its own up axis. */
type HeightRange = { readonly minimumY: number; readonly span: number };

/** The idle logo as an object of the scene, with the two uniforms that colour it. */
export type IdleLogoHologram = Group & {
  userData: {
    holographicIdleLogo: true;
    idleLogoColorUniform: UniformNode<'color'>;
    idleLogoIntensityUniform: UniformNode<'float'>;
  };
};

/**
 * The uniform's value that counts as 1 in the materials: 0.04 gives intensity 1 and visibility 1,
 * 0.16 gives 4 and 2.
 */
const DEFAULT_INTENSITY = 0.04;

/** What both layers take from the place on the logo. */
function describeSurface({ uIdleLogoIntensity, uIdleLogoColor }: IdleLogoUniforms, range: HeightRange) {
  // The floor at 0 keeps the square root below defined.
  const intensity = max(uIdleLogoIntensity.div(DEFAULT_INTENSITY), 0);
  return {
    intensity,
    visibility: sqrt(intensity),
    height: clamp(positionLocal.y.sub(range.minimumY).div(range.span), 0, 1),
    /** 0 where the surface faces the camera, 1 at the silhouette. */
    grazing: normalView.z.abs().oneMinus(),
    color: vec3(uIdleLogoColor as unknown as Node<'vec3'>),
  };
}

/**
 * With both sides drawn, back faces blend in too, which is why `grazing` takes the normal without
 * its sign. Depth isn't written, so the layers can't hide each other or what is drawn after them.
 */
function createLayerMaterial(name: string, color: Node<'vec3'>, opacity: Node<'float'>) {
  const material = new MeshBasicNodeMaterial();
  material.name = name;
  material.transparent = true;
  material.depthWrite = false;
  material.side = DoubleSide;
  material.toneMapped = false;
  material.colorNode = color;
  material.opacityNode = opacity;
  return material;
}

/** The inner body: a breathing, slightly blue glass that is densest at its silhouette. */
function createIdleLogoCoreMaterial(uniforms: IdleLogoUniforms, range: HeightRange) {
  const { intensity, visibility, height, grazing, color } = describeSurface(uniforms, range);
  // Swings between 0.95 and 1, once in about 11.4 units of `uTime`.
  const breathing = sin(uniforms.uTime.mul(0.55)).mul(0.025).add(0.975);
  // Brightness falls from 1.12 at the foot to 0.9 at the top. At visibility 1 the opacity runs
  // from 0.12 face on to 0.42 at the silhouette; the cap of 0.55 is first met at an intensity of
  // about 1.7.
  const material = createLayerMaterial(
    'TesselIdleLogoCoreMaterial',
    color
      .mul(vec3(0.82, 0.93, 1.05))
      .mul(breathing)
      .mul(height.mul(-0.22).add(1.12))
      .mul(intensity.mul(0.05).add(0.34)),
    min(pow(grazing, 1.6).mul(0.3).add(0.12).mul(visibility), 0.55),
  );
  material.blending = NormalBlending;
  return material;
}

/** The outer shell: a glowing rim, scan lines that drift down the screen, and a band that climbs the logo. */
function createIdleLogoEnergyShellMaterial(uniforms: IdleLogoUniforms, range: HeightRange) {
  const { intensity, visibility, height, grazing, color } = describeSurface(uniforms, range);
  const time = uniforms.uTime;
  const rim = pow(grazing, 2.6);
  // Taken from the view position, so the lines stay level on the screen however the logo is
  // turned.
  const scan = sin(positionView.y.mul(190).add(time.mul(1.4)))
    .mul(0.5)
    .add(0.5);
  // The logo's height spans only 0.42 of a cycle and the band 0.36, so for the remaining 0.22 no
  // band is on the logo. A cycle takes about 16.7 units of time.
  const climb = fract(height.mul(0.42).sub(time.mul(0.06)));
  const band = smoothstep(0.3, 0.46, climb).mul(smoothstep(0.46, 0.66, climb).oneMinus());
  const wave = (rate: number) => sin(time.mul(rate)).mul(0.5).add(0.5);
  // The product of two unrelated rates dims the shell irregularly, by 5% at most.
  const flicker = wave(9.3).mul(wave(17.1)).mul(-0.05).add(1);
  const interior = color.mul(vec3(0.55, 0.75, 1.08));
  const tint = mix(
    mix(interior, mix(color, vec3(1), 0.45), rim),
    vec3(0.95, 0.97, 1.05),
    pow(rim, 3).mul(0.3),
  );
  const material = createLayerMaterial(
    'TesselIdleLogoEnergyShellMaterial',
    tint
      .mul(rim.mul(1.6).add(band.mul(0.5)).add(0.35))
      .mul(flicker)
      .mul(mix(float(0.9), float(1.06), scan))
      .mul(intensity.mul(0.25).add(0.75)),
    min(
      rim
        .mul(0.42)
        .add(band.mul(0.07))
        .add(0.03)
        .mul(mix(float(0.94), float(1.06), scan))
        .mul(visibility),
      0.7,
    ),
  );
  // Adds its light to the core's instead of covering it.
  material.blending = AdditiveBlending;
  return material;
}

function measureHeight(geometry: BufferGeometry): HeightRange {
  if (!geometry.boundingBox) geometry.computeBoundingBox();
  const { min: lowest, max: highest } = geometry.boundingBox!;
  // The least span keeps a flat logo from dividing by zero in the shader.
  return { minimumY: lowest.y, span: Math.max(highest.y - lowest.y, 1e-6) };
}

/** The logo as a faint hologram, shown while nothing sounds. It keeps its own copy of the geometry. */
export function createIdleLogoHologram({
  tesselGeometry,
  uniforms,
}: {
  tesselGeometry: BufferGeometry;
  uniforms: IdleLogoUniforms;
}): IdleLogoHologram {
  // Catches a missing attribute as well as an empty one.
  if (!tesselGeometry.getAttribute('position')?.count) throw new Error('Idle logo requires mesh geometry');
  const geometry = tesselGeometry.clone();
  const range = measureHeight(geometry);

  const createLayer = (name: string, layer: string, material: MeshBasicNodeMaterial, order: number) => {
    const mesh = new Mesh(geometry, material);
    mesh.name = name;
    mesh.renderOrder = order;
    mesh.frustumCulled = false;
    mesh.userData['idleLogoLayer'] = layer;
    return mesh;
  };
  // The render orders draw the core first, so that the shell's light lands on top of it.
  const core = createLayer('TesselIdleLogoCore', 'core', createIdleLogoCoreMaterial(uniforms, range), 1);
  const shell = createLayer(
    'TesselIdleLogoEnergyShell',
    'energy-shell',
    createIdleLogoEnergyShellMaterial(uniforms, range),
    2,
  );
  // Scales about the local origin, not along the normals.
  shell.scale.setScalar(1.018);

  const group = new Group() as IdleLogoHologram;
  group.name = 'TesselIdleLogoHologram';
  group.scale.setScalar(uniforms.uIdleLogoSize.value);
  group.userData = {
    holographicIdleLogo: true,
    idleLogoColorUniform: uniforms.uIdleLogoColor,
    idleLogoIntensityUniform: uniforms.uIdleLogoIntensity,
  };
  group.add(core, shell);
  // Writes the uniforms' own values back, which also brings a negative starting intensity up to 0.
  applyIdleLogoAppearance(group, {
    color: uniforms.uIdleLogoColor.value,
    intensity: uniforms.uIdleLogoIntensity.value,
  });
  return group;
}

/**
 * Writes into the uniforms that the creator was given, so whatever else reads them changes as
 * well. An intensity of 0 makes both layers fully transparent.
 */
export function applyIdleLogoAppearance(
  group: IdleLogoHologram,
  { color, intensity }: { color: Color | string; intensity: number },
): void {
  group.userData.idleLogoColorUniform.value.set(color);
  group.userData.idleLogoIntensityUniform.value = Math.max(0, intensity);
}
