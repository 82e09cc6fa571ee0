/** Applies the adjustments on the graphics card, for previews that follow a slider. */
import type { RetouchSettings } from '../settings.ts';
import { blurring, fringeShift, type MeanMix, sharpening, vignetteOf } from './filters.ts';
import { effectScale } from './retouchPixels.ts';
import { tonesOf } from './toneTables.ts';

/**
 * Runs the adjustments as a chain of fragment shaders over one picture texture. `draw` turns the
 * settings into level tables and uniforms, `load` uploads what has changed, and `run` draws the
 * passes in turn: tones, then sharpening and blur if they are set, then the vignette onto the
 * canvas. The passes before the last alternate between two textures. Textures, programs and the
 * key of the loaded picture live in the closure of `createFilters`, so a moved slider uploads just
 * the small tables again.
 */
const VERTICES = `#version 300 es
void main() {
  // One triangle that covers the whole picture.
  gl_Position = vec4(gl_VertexID == 1 ? 3 : -1, gl_VertexID == 2 ? 3 : -1, 0, 1);
}`;

/**
 * `at` clamps the place to the picture, so a read beyond an edge gets the nearest border pixel.
 * The version directive has to stay the very first line of each shader.
 */
const HEAD = `#version 300 es
precision highp float;
precision highp int;
uniform sampler2D picture;
uniform ivec2 size;
out vec4 color;
vec4 at(ivec2 place) { return texelFetch(picture, clamp(place, ivec2(0), size - 1), 0); }`;

/**
 * Adding .5 before the cut to an integer recovers the exact byte, which is the column in `tables`;
 * the channel is the row. Vibrance fades with the spread of the channels: a gray pixel gets all of
 * it, a pure red with spread 1 gets none. The factor stops at 0, because a negative one would turn
 * colors into their opposites.
 */
const TONES = `${HEAD}
uniform sampler2D tables;
uniform int shift;
uniform float saturation;
uniform float vibrance;
float level(float value, int channel) { return texelFetch(tables, ivec2(int(value * 255. + .5), channel), 0).r; }
void main() {
  ivec2 place = ivec2(gl_FragCoord.xy);
  vec4 own = at(place);
  vec3 shifted = vec3(at(place - ivec2(shift, 0)).r, own.g, at(place + ivec2(shift, 0)).b);
  vec3 toned = vec3(level(shifted.r, 0), level(shifted.g, 1), level(shifted.b, 2));
  float gray = dot(toned, vec3(.2126, .7152, .0722));
  float spread = max(toned.r, max(toned.g, toned.b)) - min(toned.r, min(toned.g, toned.b));
  color = vec4(gray + (toned - gray) * max(0., saturation + vibrance * (1. - spread)), own.a);
}`;

/**
 * Moves each pixel toward the average of its square window by `share`; a negative share moves it
 * away, which sharpens. With `keepsBorder`, pixels whose window would leave the picture stay as
 * they are: at radius 1, that is the outermost row or column on each side.
 */
const MEAN = `${HEAD}
uniform int radius;
uniform float share;
uniform bool keepsBorder;
void main() {
  ivec2 place = ivec2(gl_FragCoord.xy);
  color = at(place);
  if (keepsBorder && (any(lessThan(place, ivec2(radius))) || any(greaterThanEqual(place, size - radius)))) return;
  vec3 sum = vec3(0);
  for (int y = -radius; y <= radius; y += 1) {
    for (int x = -radius; x <= radius; x += 1) sum += at(place + ivec2(x, y)).rgb;
  }
  float side = float(2 * radius + 1);
  color.rgb += (sum / (side * side) - color.rgb) * share;
}`;

/**
 * Turns the picture the right way up, because the earlier passes keep the row order of the upload:
 * at height 4, window row 0.5 reads picture row 3. The vignette starts at 30% of the way from the
 * middle to a corner and is complete in the corner, so 65% gives half. Color is multiplied by
 * alpha last, as a canvas expects by default.
 */
const FINISH = `${HEAD}
uniform float edge;
uniform float opacity;
void main() {
  // The window counts rows from the bottom.
  vec2 place = vec2(gl_FragCoord.x, float(size.y) - gl_FragCoord.y);
  color = at(ivec2(place));
  vec2 middle = vec2(size) / 2.;
  float way = clamp((distance(place, middle) / length(middle) - .3) / .7, 0., 1.);
  color.rgb = mix(color.rgb, vec3(edge), opacity * way);
  color.rgb *= color.a;
}`;

/**
 * The same `key` has to mean the same pixels, because a repeated key skips the upload.
 */
export interface WebglFilters {
  /** Returns null if the WebGL context was lost. The caller then uses `retouchPixels`. */
  draw(picture: { key: string; pixels: ImageData }, settings: RetouchSettings): ImageBitmap | null;
}

interface Target {
  texture: WebGLTexture;
  buffer: WebGLFramebuffer;
}

/**
 * The names have to match the uniforms of the shader. `integers` also carries texture units and
 * booleans.
 */
interface Pass {
  program: WebGLProgram;
  integers?: Record<string, number>;
  numbers?: Record<string, number>;
}

/** Returns null without WebGL. Software rendering is too slow and is not accepted, unless a test requests it. */
export function ensureWebglFilters({ acceptsSoftware = false } = {}): WebglFilters | null {
  const surface = new OffscreenCanvas(1, 1);
  const gl = surface.getContext('webgl2', { failIfMajorPerformanceCaveat: !acceptsSoftware, antialias: false });
  // Without a context the list is empty, so all three programs are undefined and the check below
  // covers both cases.
  const [tones, mean, finish] = gl ? [TONES, MEAN, FINISH].map((source) => link(gl, source)) : [];
  if (!gl || !tones || !mean || !finish) {
    console.warn('[Retouch] There is no WebGL, so pictures are adjusted by the processor.');
    return null;
  }
  return createFilters(gl, surface, { tones, mean, finish });
}

type Programs = Record<'tones' | 'mean' | 'finish', WebGLProgram>;

function createFilters(
  gl: WebGL2RenderingContext,
  surface: OffscreenCanvas,
  { tones, mean, finish }: Programs,
): WebglFilters {
  // Renamed, because the linter treats every function whose name starts with "use" as a React hook.
  const activate = gl.useProgram.bind(gl);
  const source = newTexture(gl);
  const tables = newTexture(gl);
  // Two are enough for any number of passes: one is read while the other is written. WebGL doesn't
  // allow a pass to read the texture it draws into.
  const targets: readonly Target[] = [0, 1].map(() => ({ texture: newTexture(gl), buffer: gl.createFramebuffer() }));
  let loadedKey = '';

  function load(pixels: ImageData, levels: Uint8Array, key: string): void {
    const { width, height } = pixels;
    gl.bindTexture(gl.TEXTURE_2D, tables);
    // One row of 256 levels per channel. This comes before the check of the key, because the
    // settings can change while the picture stays the same.
    gl.texImage2D(gl.TEXTURE_2D, 0, gl.R8, 256, 3, 0, gl.RED, gl.UNSIGNED_BYTE, levels);
    if (key === loadedKey) return;
    Object.assign(surface, { width, height });
    // The viewport doesn't follow the size of the canvas by itself.
    gl.viewport(0, 0, width, height);
    gl.bindTexture(gl.TEXTURE_2D, source);
    gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA, gl.RGBA, gl.UNSIGNED_BYTE, pixels);
    for (const { texture, buffer } of targets) {
      gl.bindTexture(gl.TEXTURE_2D, texture);
      gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA8, width, height, 0, gl.RGBA, gl.UNSIGNED_BYTE, null);
      gl.bindFramebuffer(gl.FRAMEBUFFER, buffer);
      gl.framebufferTexture2D(gl.FRAMEBUFFER, gl.COLOR_ATTACHMENT0, gl.TEXTURE_2D, texture, 0);
    }
    loadedKey = key;
  }

  function run({ program, integers = {}, numbers = {} }: Pass, from: WebGLTexture, target: Target | undefined): void {
    // Uniforms are set on the active program, so this has to come first. The sampler `picture` is
    // not set anywhere and keeps its default, unit 0, where `from` is bound below.
    activate(program);
    gl.uniform2i(gl.getUniformLocation(program, 'size'), surface.width, surface.height);
    for (const [name, value] of Object.entries(integers)) gl.uniform1i(gl.getUniformLocation(program, name), value);
    for (const [name, value] of Object.entries(numbers)) gl.uniform1f(gl.getUniformLocation(program, name), value);
    gl.activeTexture(gl.TEXTURE1);
    gl.bindTexture(gl.TEXTURE_2D, tables);
    gl.activeTexture(gl.TEXTURE0);
    gl.bindTexture(gl.TEXTURE_2D, from);
    // Null stands for the canvas itself, which the last pass draws to.
    gl.bindFramebuffer(gl.FRAMEBUFFER, target?.buffer ?? null);
    gl.drawArrays(gl.TRIANGLES, 0, 3);
  }

  return {
    draw({ key, pixels }, settings) {
      if (gl.isContextLost()) return null;
      const scale = effectScale(pixels);
      const { tables: levels, saturation, vibrance } = tonesOf(settings);
      const { sharpness, blur, vignette, colorFringe } = settings;
      const { color, opacity } = vignetteOf(vignette / 100);
      load(pixels, levels, key);
      const passes: Pass[] = [
        {
          program: tones,
          integers: { tables: 1, shift: fringeShift(colorFringe, scale) },
          numbers: { saturation, vibrance },
        },
        ...(sharpness ? [meanPass(mean, sharpening(sharpness / 100, scale))] : []),
        ...(blur ? [meanPass(mean, blurring(blur / 100, scale))] : []),
      ];
      // With sharpening and blur, the chain is source, target 0, target 1, target 0, canvas.
      // `source` is never drawn into, so it still holds the unchanged picture for the next call.
      let from = source;
      for (const [index, pass] of passes.entries()) {
        const target = targets[index % 2];
        run(pass, from, target);
        from = target?.texture ?? from;
      }
      run({ program: finish, numbers: { edge: color / 255, opacity } }, from, undefined);
      // The context can also be lost during the passes, and the bitmap would then be useless.
      return gl.isContextLost() ? null : surface.transferToImageBitmap();
    },
  };
}

function meanPass(program: WebGLProgram, { radius, share, keepsBorder }: MeanMix): Pass {
  return { program, integers: { radius, keepsBorder: keepsBorder ? 1 : 0 }, numbers: { share } };
}

function link(gl: WebGL2RenderingContext, fragments: string): WebGLProgram | null {
  const program = gl.createProgram();
  const sources = [
    [gl.VERTEX_SHADER, VERTICES],
    [gl.FRAGMENT_SHADER, fragments],
  ] as const;
  for (const [type, source] of sources) {
    const shader = gl.createShader(type);
    if (!shader) return null;
    gl.shaderSource(shader, source);
    gl.compileShader(shader);
    gl.attachShader(program, shader);
  }
  // The shaders are not checked one by one, because linking fails if one of them didn't compile.
  gl.linkProgram(program);
  if (gl.getProgramParameter(program, gl.LINK_STATUS)) return program;
  console.warn('[Retouch] A filter could not be built:', gl.getProgramInfoLog(program));
  return null;
}

function newTexture(gl: WebGL2RenderingContext): WebGLTexture {
  const texture = gl.createTexture();
  gl.bindTexture(gl.TEXTURE_2D, texture);
  // The default filter for reduced sizes needs mipmaps. Without them the texture would count as
  // incomplete and read as black.
  for (const filter of [gl.TEXTURE_MIN_FILTER, gl.TEXTURE_MAG_FILTER]) {
    gl.texParameteri(gl.TEXTURE_2D, filter, gl.NEAREST);
  }
  for (const axis of [gl.TEXTURE_WRAP_S, gl.TEXTURE_WRAP_T]) gl.texParameteri(gl.TEXTURE_2D, axis, gl.CLAMP_TO_EDGE);
  return texture;
}
