/** Reads the embedded fonts of a presentation. */
import { attributeOf, childOf, descendantsOf, parseXml, xmlOf } from '../../../../shared/office/xmlElements.ts';
import { unpackCompactFont } from './compactFont.ts';

export const FONT_STYLES = ['regular', 'bold', 'italic', 'boldItalic'] as const;
export type FontStyle = (typeof FONT_STYLES)[number];

export interface EmbeddedFontEntry {
  /** The XML of the entry. */
  xml: string;
  typeface: string;
  /** Relationship ids of the presentation part by style. */
  parts: Partial<Record<FontStyle, string>>;
  relIds: string[];
}

/** Takes the text of the presentation part. */
export function readEmbeddedFontList(presentation: string): EmbeddedFontEntry[] {
  return descendantsOf(parseXml(presentation), 'p:embeddedFont').map((font) => {
    const found = FONT_STYLES.flatMap((style) => {
      const id = attributeOf(childOf(font, `p:${style}`), 'r:id');
      return id ? [[style, id] as const] : [];
    });
    return {
      xml: xmlOf(font),
      typeface: attributeOf(childOf(font, 'p:font'), 'typeface') ?? '',
      parts: Object.fromEntries(found),
      relIds: found.map(([, id]) => id),
    };
  });
}

const HEADER_BYTES = 16;
const COMPRESSED = 0x00000004;
const OBFUSCATED = 0x10000000;
const OBFUSCATION = 0x50;
/** TrueType, "OTTO", "true", "typ1" and "ttcf". */
const SIGNATURES = new Set([0x00010000, 0x4f54544f, 0x74727565, 0x74797031, 0x74746366]);

/** Returns the font file, or undefined if the data contains none. */
export function unwrapEmbeddedFont(bytes: Uint8Array): Uint8Array | undefined {
  if (bytes.length < HEADER_BYTES) return undefined;
  if (isFont(bytes)) return bytes;
  const header = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const fontSize = header.getUint32(4, true);
  const flags = header.getUint32(12, true);
  const isSound = header.getUint32(0, true) === bytes.length && fontSize > 0 && fontSize <= bytes.length - HEADER_BYTES;
  if (!isSound) return undefined;
  const wrapped = bytes.slice(bytes.length - fontSize);
  const data = flags & OBFUSCATED ? wrapped.map((byte) => byte ^ OBFUSCATION) : wrapped;
  const font = flags & COMPRESSED ? unpacked(data) : data;
  return font && isFont(font) ? font : undefined;
}

function isFont(bytes: Uint8Array): boolean {
  return bytes.length >= 4 && SIGNATURES.has(new DataView(bytes.buffer, bytes.byteOffset).getUint32(0));
}

function unpacked(data: Uint8Array): Uint8Array | undefined {
  try {
    return unpackCompactFont(data);
  } catch {
    // The font is damaged.
    return undefined;
  }
}
