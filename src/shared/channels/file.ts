import type { Call } from './form.ts';

export interface FileCalls {
  'read-local-file': Call<unknown, unknown>;
  'open-containing-folder': Call<unknown, unknown>;
  'open-path': Call<unknown, unknown>;
  'open-ppt': Call<unknown, unknown>;
  'open-files': Call<unknown, unknown>;
  'board-document:import-source': Call<unknown, unknown>;
  'board-document:complete-source': Call<unknown, unknown>;
  'board-document:convert-presentation': Call<unknown, unknown>;
  'ppt:stage-local-file': Call<unknown, unknown>;
  'ppt:create-temp': Call<unknown, unknown>;
  'ppt:append-temp': Call<unknown, unknown>;
  'ppt:discard-temp': Call<unknown, unknown>;
  'ppt:convert-to-pdf': Call<unknown, unknown>;
}
