/** The filters for a project's slides and PowerPoint files. They are only shown if the project has both. */
export type SlideKind = 'all' | 'tarvex' | 'pptx';

export function slideKindFilterChips(count: { slides: number; presentations: number }): readonly SlideKind[] {
  return count.slides > 0 && count.presentations > 0 ? ['all', 'tarvex', 'pptx'] : [];
}
