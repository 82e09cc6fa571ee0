import type { Unbuilt } from './form.ts';

export interface FileCalls {
  'read-local-file': Unbuilt;
  'open-containing-folder': Unbuilt;
  'open-path': Unbuilt;
  'open-ppt': Unbuilt;
  'open-files': Unbuilt;
  'board-document:import-source': Unbuilt;
  'board-document:complete-source': Unbuilt;
  'board-document:convert-presentation': Unbuilt;
  'ppt:stage-local-file': Unbuilt;
  'ppt:create-temp': Unbuilt;
  'ppt:append-temp': Unbuilt;
  'ppt:discard-temp': Unbuilt;
  'ppt:convert-to-pdf': Unbuilt;
}
