/** Reads shadows, glow, reflections and 3D settings. Each function takes the parent of `a:effectLst`. */
import { attributeOf, attributesOf, childOf, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import type { GlowEffect, ReflectionEffect, Rotation3d, Scene3d, ShadowEffect } from '../model/appearance.ts';
import { readColor } from './colors.ts';
import type { DrawingContext } from './fills.ts';
import { degreesAttribute, fractionAttribute, wholeAttribute } from './numbers.ts';

/** 6 points. */
const DEFAULT_BEVEL = 76_200;

export function readShadow(parent: XmlElement | undefined, context: DrawingContext): ShadowEffect | undefined {
  const effects = childOf(parent, 'a:effectLst');
  const outer = childOf(effects, 'a:outerShdw');
  const shadow = outer ?? childOf(effects, 'a:innerShdw');
  const color = readColor(shadow, context.theme, context.phClr);
  if (!color) return undefined;
  const scale = (name: string) =>
    attributeOf(shadow, name) === undefined ? undefined : (fractionAttribute(shadow, name) ?? 1);
  return {
    color,
    blurRad: wholeAttribute(shadow, 'blurRad') ?? 0,
    dist: wholeAttribute(shadow, 'dist') ?? 0,
    dirDeg: degreesAttribute(shadow, 'dir') ?? 0,
    inner: outer ? undefined : true,
    sx: scale('sx'),
    sy: scale('sy'),
    kxDeg: degreesAttribute(shadow, 'kx') || undefined,
    kyDeg: degreesAttribute(shadow, 'ky') || undefined,
    algn: attributeOf(shadow, 'algn'),
  };
}

export function readGlow(parent: XmlElement | undefined, context: DrawingContext): GlowEffect | undefined {
  const glow = childOf(parent, 'a:effectLst', 'a:glow');
  const color = readColor(glow, context.theme, context.phClr);
  return color ? { color, radius: wholeAttribute(glow, 'rad') ?? 0 } : undefined;
}

export function readReflection(parent: XmlElement | undefined): ReflectionEffect | undefined {
  const reflection = childOf(parent, 'a:effectLst', 'a:reflection');
  if (!reflection || (attributesOf(reflection).length === 0 && reflection.children.length === 0)) return undefined;
  return {
    blurRad: wholeAttribute(reflection, 'blurRad') ?? 0,
    startA: fractionAttribute(reflection, 'stA') ?? 1,
    endPos: fractionAttribute(reflection, 'endPos') ?? 1,
    dist: wholeAttribute(reflection, 'dist') ?? 0,
  };
}

/** Returns undefined if there is no camera: then the shape is flat. */
export function readScene3d(parent: XmlElement | undefined, context: DrawingContext): Scene3d | undefined {
  const scene = childOf(parent, 'a:scene3d');
  const camera = childOf(scene, 'a:camera');
  const cameraPreset = attributeOf(camera, 'prst');
  if (!cameraPreset) return undefined;
  const light = childOf(scene, 'a:lightRig');
  const body = childOf(parent, 'a:sp3d');
  const bevel = childOf(body, 'a:bevelT');
  return {
    cameraPreset,
    cameraRot: readRotation(camera),
    lightRig: attributeOf(light, 'rig'),
    lightDir: attributeOf(light, 'dir'),
    lightRot: readRotation(light),
    extrusionEmu: wholeAttribute(body, 'extrusionH'),
    zEmu: wholeAttribute(body, 'z'),
    extrusionColor: readColor(childOf(body, 'a:extrusionClr'), context.theme, context.phClr),
    material: attributeOf(body, 'prstMaterial'),
    bevelTop: bevel && {
      wEmu: wholeAttribute(bevel, 'w') ?? DEFAULT_BEVEL,
      hEmu: wholeAttribute(bevel, 'h') ?? DEFAULT_BEVEL,
      preset: attributeOf(bevel, 'prst') ?? 'circle',
    },
  };
}

function readRotation(parent: XmlElement | undefined): Rotation3d | undefined {
  const rotation = childOf(parent, 'a:rot');
  if (!rotation) return undefined;
  const angle = (name: string) => wholeAttribute(rotation, name) ?? 0;
  return { lat: angle('lat'), lon: angle('lon'), rev: angle('rev') };
}
