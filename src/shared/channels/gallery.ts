import type { Unbuilt } from './form.ts';

export interface GalleryCalls {
  'gallery:availability': Unbuilt;
  'gallery:history-status': Unbuilt;
  'gallery:submit': Unbuilt;
  'gallery:withdraw': Unbuilt;
  'gallery:list-own': Unbuilt;
  'gallery:media': Unbuilt;
  'gallery:public-list': Unbuilt;
  'gallery:public-detail': Unbuilt;
  'gallery:like': Unbuilt;
}
