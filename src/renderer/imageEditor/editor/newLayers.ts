import { type ImageDocument, type RasterLayer, walkLayers } from '../../../shared/imageEditor/imageDocument.ts';
import { i18n } from '../../locales/index.ts';
import { createRasterLayer } from '../document/documentActions.ts';

export const newLayerId = () => crypto.randomUUID();

export const COMMON_FIELDS = { visible: true, opacity: 1, blend: 'normal' } as const;

/** Creates an empty layer, which gets its pixels with the first stroke. */
export function newRasterLayer(doc: ImageDocument, name?: string): RasterLayer {
  return createRasterLayer(name ?? numberedName(doc, i18n.t('imageEditor:layers.newName')));
}

/** Returns the next free name, for example "Layer 3" after "Layer 1" and "Layer 2". */
export function numberedName({ layers }: ImageDocument, base: string): string {
  const names = new Set([...walkLayers(layers)].map(({ name }) => name));
  let number = 1;
  while (names.has(`${base} ${number}`)) number += 1;
  return `${base} ${number}`;
}
