import type { Unbuilt } from './form.ts';

export interface FileLibraryCalls {
  'file-library:snapshot': Unbuilt;
  'file-library:request': Unbuilt;
  'file-library:pick-upload': Unbuilt;
  'file-library:drop-upload': Unbuilt;
  'file-library:action': Unbuilt;
  'file-library:download': Unbuilt;
  'file-library:download-many': Unbuilt;
  'file-library:read-for-markup': Unbuilt;
  'file-library:view-open': Unbuilt;
  'file-library:view-status': Unbuilt;
  'file-library:view-cancel': Unbuilt;
  'file-library:previews': Unbuilt;
}
