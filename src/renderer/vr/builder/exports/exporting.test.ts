// @vitest-environment jsdom
import { expect, it, vi } from 'vitest';
import { createEmptyVrProject } from '../../../../shared/vr/project.ts';
import { i18n, startTexts } from '../../../locales/index.ts';
import { languageSetting } from '../../../platform/language.ts';
import { addToast } from '../../../ui/index.ts';
import { tourSession } from '../tour/tourSession.ts';
import { restoreTour } from './exporting.ts';

/**
 * `vi.mock` calls are moved above the imports, so the object they use has to be hoisted too.
 * `onMainEvent` returns a function because a restore calls it at the end to stop listening.
 */
const bridge = vi.hoisted(() => ({ invokeMain: vi.fn(), onMainEvent: () => () => {}, sendToMain: vi.fn() }));
vi.mock('../../../bridge/index.ts', () => bridge);
vi.mock('../../../ui/index.ts', () => ({ addToast: vi.fn() }));

// The first restore runs with no tour open and returns its target. The second finds another tour
// open, so it returns null and releases the restored team tour.
it('does not replace a tour that the user has opened during a restore', async () => {
  const restored = { success: true, projectId: 'vr_project_restored' };
  bridge.invokeMain.mockResolvedValue(restored);
  expect(await restoreTour('org_1')).toEqual({ projectId: restored.projectId });

  tourSession.open({ project: createEmptyVrProject('Another tour') });
  expect(await restoreTour('org_1')).toBeNull();
  const release = { action: 'release', projectId: restored.projectId };
  expect(bridge.invokeMain).toHaveBeenLastCalledWith('vr-builder:team-source', release);
});

// The first code carries a file name after a colon, which has to be cut off before the lookup. The
// last one has no text of its own among the exports and gets the general advice.
it.each([
  ['vrproj_duplicate_entry:assets/a.jpg', 'This file is damaged or isn’t a backup of a VR tour.'],
  ['vrproj_import_disk_space_insufficient', 'This computer’s disk is full. Free up some space and try again.'],
  ['vrproj_archive_job_cleanup_failed', 'Try again in a moment.'],
])('blames the backup only if it is damaged: %s', async (code, message) => {
  // The rows compare English sentences, so language and texts must be ready before the failure.
  languageSetting.choose('en');
  await startTexts(languageSetting);
  await i18n.loadNamespaces(['vrExports', 'vrBuilder']);
  bridge.invokeMain.mockRejectedValue(new Error(code));
  await restoreTour(undefined);
  expect(addToast).toHaveBeenLastCalledWith(expect.objectContaining({ message }));
});
