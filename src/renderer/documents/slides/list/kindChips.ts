/** A project has slides of its own and PowerPoint files. Where it has both, people choose what they see. */
export type SlideKind = 'all' | 'tarvex' | 'pptx';

export function slideKindFilterChips(count: { slides: number; presentations: number }): readonly SlideKind[] {
  return count.slides > 0 && count.presentations > 0 ? ['all', 'tarvex', 'pptx'] : [];
}
