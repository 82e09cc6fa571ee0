import { attributeOf, childOf, parseXml } from '../../../../shared/office/xmlElements.ts';
import { type PptxPackage, readRels, readText } from '../package/pptxPackage.ts';
import { resolvePartTarget } from '../package/relationships.ts';

export interface MasterLayoutEntry {
  partPath: string;
  kind: 'master' | 'layout';
  name: string;
}

/** Lists each master followed by its layouts. */
export function listMastersAndLayouts(archive: PptxPackage): MasterLayoutEntry[] {
  const masters = [...archive.entries.keys()].filter((path) => /^ppt\/slideMasters\/slideMaster\d+\.xml$/.test(path));
  return inOrder(masters).flatMap((master) => {
    const layouts = readRels(archive, master)
      .values()
      .filter(({ type }) => type.endsWith('/slideLayout'));
    const paths = [...layouts].map(({ target }) => resolvePartTarget(master, target));
    return [entryOf(archive, master, 'master'), ...inOrder(paths).map((path) => entryOf(archive, path, 'layout'))];
  });
}

function inOrder(paths: readonly string[]): string[] {
  return paths.toSorted((a, b) => numberOf(a) - numberOf(b));
}

function numberOf(path: string): number {
  return Number(/(\d+)\.xml$/.exec(path)?.[1] ?? 0);
}

/** Masters usually have no name, so they are numbered. */
function entryOf(archive: PptxPackage, partPath: string, kind: MasterLayoutEntry['kind']): MasterLayoutEntry {
  const text = readText(archive, partPath);
  const name = text ? attributeOf(childOf(parseXml(text), 'p:cSld'), 'name') : undefined;
  return { partPath, kind, name: name || `${kind === 'master' ? 'Master' : 'Layout'} ${numberOf(partPath)}` };
}
