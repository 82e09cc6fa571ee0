/*
 * Chooses the text that names an area for the user: the type of its figure comes first, then the
 * detected item, then its number.
 */
import { i18n, textOf } from '../../locales/index.ts';
import type { AnalysisItem } from './analysis/analysisItems.ts';
import type { Area } from './areas.ts';

const SURFACES = ['wall', 'floor', 'ceiling', 'window', 'rug', 'glass', 'object'] as const;
const KOREAN = /[ㄱ-힝]/;

/** The server returns most names in Korean, so known items are translated. */
export function itemName({ label, surface }: Pick<AnalysisItem, 'label' | 'surface'>): string {
  // An empty label contains no Korean letters and so passes this test, which is why the next line
  // checks it too.
  const isReadable = i18n.language === 'ko' || !KOREAN.test(label);
  if (isReadable && label) return label;
  return textOf(`regions:surfaces.${SURFACES.find((known) => known === surface) ?? 'object'}`);
}

export function areaName({ item, number, figure }: Area): string {
  if (figure) return textOf(`canvas:figures.types.${figure.type}`);
  return item ? itemName(item) : textOf('regions:area', { number });
}
