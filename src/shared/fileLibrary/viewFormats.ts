/** The formats that the program's own viewer can show. Other files are opened with the system's default program. */
import { libraryFileFormat } from './boardFileLibraryFilePolicy.ts';

export type LibraryViewKind = 'image' | 'video' | 'audio' | 'pdf' | 'text';

export interface LibraryViewFormat {
  kind: LibraryViewKind;
  mime: string;
  maxBytes: number;
}

const MIB = 1024 * 1024;

const VIEW_FORMATS: Readonly<Record<LibraryViewKind, { types: Readonly<Record<string, string>>; maxBytes: number }>> = {
  image: {
    types: {
      jpg: 'image/jpeg',
      jpeg: 'image/jpeg',
      jpe: 'image/jpeg',
      jfif: 'image/jpeg',
      png: 'image/png',
      gif: 'image/gif',
      webp: 'image/webp',
      avif: 'image/avif',
      bmp: 'image/bmp',
      svg: 'image/svg+xml',
    },
    maxBytes: 200 * MIB,
  },
  video: {
    types: { mp4: 'video/mp4', m4v: 'video/mp4', mov: 'video/mp4', webm: 'video/webm', ogv: 'video/ogg' },
    maxBytes: 2_000_000_000,
  },
  audio: {
    types: {
      mp3: 'audio/mpeg',
      m4a: 'audio/mp4',
      aac: 'audio/aac',
      wav: 'audio/wav',
      flac: 'audio/flac',
      ogg: 'audio/ogg',
      oga: 'audio/ogg',
      opus: 'audio/ogg',
    },
    maxBytes: 500 * MIB,
  },
  pdf: { types: { pdf: 'application/pdf' }, maxBytes: 500 * MIB },
  text: { types: { txt: 'text/plain', md: 'text/plain', csv: 'text/plain', tsv: 'text/plain' }, maxBytes: 5 * MIB },
};

/** Returns null for files that the viewer can't show. */
export function libraryViewFormat(fileName: string): LibraryViewFormat | null {
  let extension: string;
  try {
    extension = libraryFileFormat(fileName).extension.slice(1);
  } catch {
    return null; // The library doesn't accept such names, but cards on boards can have any name.
  }
  for (const [kind, { types, maxBytes }] of Object.entries(VIEW_FORMATS)) {
    const mime = types[extension];
    if (mime) return { kind: kind as LibraryViewKind, mime, maxBytes };
  }
  return null;
}
