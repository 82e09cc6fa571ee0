import type { Call } from './form.ts';

export interface FileLibraryCalls {
  'file-library:snapshot': Call<unknown, unknown>;
  'file-library:request': Call<unknown, unknown>;
  'file-library:pick-upload': Call<unknown, unknown>;
  'file-library:drop-upload': Call<unknown, unknown>;
  'file-library:action': Call<unknown, unknown>;
  'file-library:download': Call<unknown, unknown>;
  'file-library:download-many': Call<unknown, unknown>;
  'file-library:read-for-markup': Call<unknown, unknown>;
  'file-library:view-open': Call<unknown, unknown>;
  'file-library:view-status': Call<unknown, unknown>;
  'file-library:view-cancel': Call<unknown, unknown>;
  'file-library:previews': Call<unknown, unknown>;
}
