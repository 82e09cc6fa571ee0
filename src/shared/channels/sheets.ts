import type { Unbuilt } from './form.ts';

export interface SheetsCalls {
  'sheets:create': Unbuilt;
  'sheets:get': Unbuilt;
  'sheets:save': Unbuilt;
  'sheets:rename': Unbuilt;
  'sheets:acquire-edit': Unbuilt;
  'sheets:renew-edit': Unbuilt;
  'sheets:release-edit': Unbuilt;
  'sheets:pending-placements': Unbuilt;
  'sheets:mark-placed': Unbuilt;
  'sheets:list': Unbuilt;
  'sheets:states': Unbuilt;
  'sheets:card-targets-deleted': Unbuilt;
  'sheets:delete': Unbuilt;
}
