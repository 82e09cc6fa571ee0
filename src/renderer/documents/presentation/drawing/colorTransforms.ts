/** Applies color transforms such as luminance, saturation, tint and alpha. */
import type { XmlElement } from '../../../../shared/office/xmlElements.ts';
import { degreesAttribute, fractionAttribute } from './numbers.ts';

type Channels = readonly [red: number, green: number, blue: number];

/** If a transform occurs more than once, its values are multiplied or added. */
const MULTIPLIED = new Set(['a:lumMod', 'a:shade', 'a:tint', 'a:satMod']);
const ADDED = new Set(['a:lumOff', 'a:satOff', 'a:hueOff']);
const GAMMA = 2.2;

/** Applies the transforms in a fixed order, not in that of the file. */
export function applyColorTransforms(color: string, element: XmlElement): string {
  const changes = readChanges(element);
  if (changes.size === 0) return color;
  const changed = changeLight(changeHsl(parseColor(color), changes), changes);
  const alpha = changes.get('a:alpha');
  return formatColor(changed) + (alpha === undefined ? color.slice(7) : alphaDigits(alpha));
}

function readChanges({ children }: XmlElement): ReadonlyMap<string, number> {
  const changes = new Map<string, number>();
  for (const child of children) {
    const written = /\sval\s*=/.test(child.source.slice(child.start, child.contentStart));
    if (!written) continue;
    const value = (child.name === 'a:hueOff' ? degreesAttribute : fractionAttribute)(child, 'val') ?? 0;
    const before = changes.get(child.name);
    if (MULTIPLIED.has(child.name)) changes.set(child.name, (before ?? 1) * value);
    else if (ADDED.has(child.name)) changes.set(child.name, (before ?? 0) + value);
    else if (child.name === 'a:alpha') changes.set(child.name, value);
  }
  return changes;
}

function changeHsl(color: Channels, changes: ReadonlyMap<string, number>): Channels {
  const hueOffset = changes.get('a:hueOff') ?? 0;
  const saturationOffset = changes.get('a:satOff') ?? 0;
  const saturation = changes.get('a:satMod');
  const lightness = changes.get('a:lumMod');
  const lightnessOffset = changes.get('a:lumOff');
  const isChanged = hueOffset || saturationOffset || [saturation, lightness, lightnessOffset].some(isNumber);
  if (!isChanged) return color;
  let [h, s, l] = toHsl(color);
  h = (((h + hueOffset / 360) % 1) + 1) % 1;
  s = share(share(s + saturationOffset) * (saturation ?? 1));
  l = share(l * (lightness ?? 1) + (lightnessOffset ?? 0));
  return fromHsl(h, s, l);
}

function isNumber(value: unknown): value is number {
  return value !== undefined;
}

/** Shade and tint mix with black and white in linear RGB. */
function changeLight(color: Channels, changes: ReadonlyMap<string, number>): Channels {
  const shade = changes.get('a:shade');
  const tint = changes.get('a:tint');
  if (shade === undefined && tint === undefined) return color;
  const [red, green, blue] = color.map((channel) => {
    const light = share(channel / 255) ** GAMMA * (shade ?? 1);
    const tinted = tint === undefined ? light : light * tint + (1 - tint);
    return 255 * Math.max(0, tinted) ** (1 / GAMMA);
  });
  return [red ?? 0, green ?? 0, blue ?? 0];
}

function share(value: number): number {
  return Math.min(1, Math.max(0, value));
}

/** Mixes the color with white. `share` is the fraction of the color. */
export function tintColor(color: string, share: number): string {
  return mixColors(color, share, '#FFFFFF');
}

/** Mixes the color with black. */
export function shadeColor(color: string, share: number): string {
  return mixColors(color, share, '#000000');
}

export function mixColors(color: string, share: number, other: string): string {
  const others = parseColor(other);
  return formatColor(parseColor(color).map((channel, index) => channel * share + (others[index] ?? 0) * (1 - share)));
}

export function parseColor(color: string): Channels {
  const number = Number.parseInt(color.slice(1, 7), 16) || 0;
  return [number >> 16, (number >> 8) & 255, number & 255];
}

export function formatColor(channels: readonly number[]): string {
  return `#${channels.map((channel) => hexByte(channel)).join('')}`;
}

export function hexByte(value: number): string {
  const byte = Math.min(255, Math.max(0, Math.round(value)));
  return byte.toString(16).toUpperCase().padStart(2, '0');
}

function alphaDigits(alpha: number): string {
  return alpha < 1 ? hexByte(alpha * 255) : '';
}

/** All three from 0 to 1. */
function toHsl(color: Channels): Channels {
  const [red, green, blue] = color.map((channel) => channel / 255) as [number, number, number];
  const max = Math.max(red, green, blue);
  const min = Math.min(red, green, blue);
  const range = max - min;
  const lightness = (max + min) / 2;
  if (range === 0) return [0, 0, lightness];
  const saturation = range / (1 - Math.abs(2 * lightness - 1));
  const sixth =
    max === red ? (green - blue) / range : max === green ? (blue - red) / range + 2 : (red - green) / range + 4;
  return [(((sixth / 6) % 1) + 1) % 1, saturation, lightness];
}

function fromHsl(hue: number, saturation: number, lightness: number): Channels {
  const reach = saturation * Math.min(lightness, 1 - lightness);
  const channel = (offset: number) => {
    const place = (offset + hue * 12) % 12;
    return 255 * (lightness - reach * Math.max(-1, Math.min(place - 3, 9 - place, 1)));
  };
  return [channel(0), channel(8), channel(4)];
}
