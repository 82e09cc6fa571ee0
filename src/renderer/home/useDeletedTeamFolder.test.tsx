// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import type { ProjectRecord } from '../../shared/board/records.ts';
import { useDeletedTeamFolder } from './useDeletedTeamFolder.ts';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

const folder = (id: string, organizationId: string, isDefault = false) =>
  ({ id, name: id, organizationId, isDefault, boards: [] }) as unknown as ProjectRecord;

function Home({ folders, place }: { folders: readonly ProjectRecord[]; place: string }) {
  useDeletedTeamFolder(folders, place);
  return null;
}

test('opens the general folder of the same team when a colleague deletes the shown one', () => {
  const root = createRoot(document.createElement('div'));
  const show = (place: string, folders: readonly ProjectRecord[]) =>
    act(() => root.render(<Home place={place} folders={folders} />));
  const general = [folder('other', 'team_1', true), folder('general', 'team_2', true)];
  location.hash = '#/home?in=kitchens';
  // The lists are still loading.
  show('kitchens', []);
  show('kitchens', [...general, folder('kitchens', 'team_2')]);
  expect(location.hash).toBe('#/home?in=kitchens');
  show('kitchens', general);
  expect(location.hash).toBe('#/home?in=general');
  act(() => root.unmount());
});
