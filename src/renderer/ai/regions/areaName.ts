import type { TFunction } from 'i18next';
import { i18n, textOf } from '../../locales/index.ts';
import type { AnalysisItem } from './analysis/analysisItems.ts';
import type { Area } from './areas.ts';

const SURFACES = ['wall', 'floor', 'ceiling', 'window', 'rug', 'glass', 'object'] as const;
const KOREAN = /[ㄱ-힝]/;

/** The server returns most names in Korean, so known items are translated. */
export function itemName({ label, surface }: AnalysisItem, t: TFunction<'regions'>): string {
  const isReadable = i18n.language === 'ko' || !KOREAN.test(label);
  if (isReadable && label) return label;
  return t(`surfaces.${SURFACES.find((known) => known === surface) ?? 'object'}`);
}

export function areaName({ item, number, figure }: Area, t: TFunction<'regions'>): string {
  if (figure) return textOf(`canvas:figures.types.${figure.type}`);
  return item ? itemName(item, t) : t('area', { number });
}
