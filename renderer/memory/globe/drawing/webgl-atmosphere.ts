/*
 * Draws the haze around the globe: a translucent shell, orbit lines in two tints, and points of
 * dust. The first call of show() copies the orbits and the dust into vertex buffers through #fill;
 * later calls change only colours, strengths and blending, so the atmosphere of a later picture no
 * longer alters the shapes. Lines and points share a shader patch that dims them towards the far
 * side, while the shell has shaders of its own.
 */
import {
  BufferAttribute,
  BufferGeometry,
  Color,
  LineBasicMaterial,
  LineSegments,
  type Material,
  Mesh,
  Points,
  PointsMaterial,
  ShaderMaterial,
  SphereGeometry,
} from 'three'
import { type Atmosphere, DUST_SIZE, SHELL_RADIUS } from '../scene/atmosphere.ts'
import type { CosmosPicture } from '../scene/cosmos-scene.ts'
import { segmentIndex } from './webgl-arcs.ts'
import { blendingOf, Layer, SEE_THROUGH } from './webgl-layer.ts'

const TINTS = ['bodyColor', 'rimColor'] as const

/** Clear in the middle and bright at the rim, lit from the upper left. */
const SHELL = {
  vertexShader: `
    varying vec3 outward;
    varying vec3 toEye;
    void main() {
      vec4 seen = modelViewMatrix * vec4(position, 1.0);
      outward = normalMatrix * normal;
      toEye = -seen.xyz;
      gl_Position = projectionMatrix * seen;
    }`,
  fragmentShader: `
    uniform vec3 bodyColor;
    uniform vec3 rimColor;
    uniform float strength;
    varying vec3 outward;
    varying vec3 toEye;
    void main() {
      vec3 n = normalize(outward);
      float rim = pow(max(0.0, 1.0 - abs(dot(n, normalize(toEye)))), 3.0);
      float light = 0.55 + 0.45 * max(0.0, dot(n, normalize(vec3(-0.5, 0.65, 1.0))));
      gl_FragColor = vec4(mix(bodyColor, rimColor, rim), (0.025 * light + 0.28 * rim) * strength);
    }`,
}

/** Has lines or points fade on the far side of the globe. */
function depthMaterial<Faded extends Material>(material: Faded): Faded {
  // three.js adds this key to the parameters by which it shares programs. Both line batches can
  // use one patched program, while points still get their own. A patch that differed from one
  // material to another would need a key of its own.
  material.customProgramCacheKey = () => 'memory-cosmos-depth'
  material.onBeforeCompile = shader => {
    // The cosine between the vertex and the camera as seen from the centre: 1 right under the
    // camera, -1 on the opposite side. Position is local and cameraPosition is in world space, so
    // this holds only while the group stays unmoved at the origin.
    shader.vertexShader = `varying float facing;\n${shader.vertexShader}`.replace(
      '#include <begin_vertex>',
      '$&\nfacing = dot(normalize(position), normalize(cameraPosition));',
    )
    // A grain of dust right before the camera would be a large square.
    shader.vertexShader = shader.vertexShader.replace(
      /gl_PointSize \*= [^;]+;/,
      '{ $& gl_PointSize = min(gl_PointSize, 6.0); }',
    )
    // Opacity is multiplied by 0.2 where facing is -0.2 or less and by 1 from 0.65 on; halfway, at
    // 0.225, the factor is 0.6.
    shader.fragmentShader = `varying float facing;\n${shader.fragmentShader}`.replace(
      '#include <color_fragment>',
      '$&\ndiffuseColor.a *= 0.2 + 0.8 * smoothstep(-0.2, 0.65, facing);',
    )
  }
  return material
}

export class AtmosphereLayer extends Layer {
  /**
   * The shell's material keeps this very object, so show() reaches the shader by writing to the
   * values. It has to be declared before the shell, as fields are set up in order.
   */
  readonly #uniforms = { bodyColor: { value: new Color() }, rimColor: { value: new Color() }, strength: { value: 1 } }
  readonly #shell = this.add(
    new Mesh(
      new SphereGeometry(SHELL_RADIUS, 48, 32),
      new ShaderMaterial({ ...SHELL, ...SEE_THROUGH, uniforms: this.#uniforms }),
    ),
  )
  /** All lines of one tint are one batch. */
  readonly #orbits = TINTS.map(tint => ({
    tint,
    lines: this.add(new LineSegments(new BufferGeometry(), depthMaterial(new LineBasicMaterial(SEE_THROUGH)))),
  }))
  readonly #dust = this.add(
    new Points(new BufferGeometry(), depthMaterial(new PointsMaterial({ ...SEE_THROUGH, size: DUST_SIZE }))),
  )
  #isFilled = false

  show(picture: CosmosPicture): void {
    const { theme, atmosphere, atmosphereGain: gain } = picture
    const blending = blendingOf(picture)
    if (!this.#isFilled) this.#fill(atmosphere)
    for (const tint of TINTS) this.#uniforms[tint].value = theme[tint]
    this.#uniforms.strength.value = theme.shellStrength * gain
    this.#shell.material.blending = blending
    for (const { tint, lines } of this.#orbits) {
      // setValues copies the tint into the material's own colour, whereas the shell's uniforms
      // above hold the theme's colour objects themselves.
      lines.material.setValues({ color: theme[tint], opacity: theme.orbitOpacity * gain, blending })
    }
    this.#dust.material.setValues({ color: theme.bodyColor, opacity: theme.dustOpacity * gain, blending })
  }

  #fill({ orbits, dust }: Atmosphere): void {
    this.#isFilled = true
    for (const { tint, lines } of this.#orbits) {
      const own = orbits.filter(orbit => orbit.tint === tint)
      // Needs at least one orbit of each tint, and equally long orbits within a tint, since the
      // first one sets the stride. With 3 orbits of 64 points, length is 192, the buffer has 576
      // numbers, and the index is made for 3 lines of 64 points.
      const { length } = own[0]!.points
      const positions = new Float32Array(own.length * length)
      for (const [index, { points }] of own.entries()) positions.set(points, index * length)
      lines.geometry
        .setAttribute('position', new BufferAttribute(positions, 3))
        .setIndex(segmentIndex(own.length, length / 3))
    }
    // The array is used as it is, not copied, with three numbers to a grain.
    this.#dust.geometry.setAttribute('position', new BufferAttribute(dust, 3))
  }
}
