/*
 * Feeds the repository a fixed answer and checks how it treats two entries that differ only in id
 * and recipe. The fake client gives this answer to every call, so no server takes part. The entry
 * with an unfamiliar model and an extra recipe field must stay in the list with a null recipe, and
 * the other must come back unchanged.
 */
import { expect, test } from 'vitest';
import type { BoardDataClient } from '../../../../shared/board/saving/boardDataClient.ts';
import { createTeamHistoryRepository } from './teamHistoryRepository.ts';

test('lists entries of newer versions without their recipe', async () => {
  const recipe = { feature: 'text_to_image', model: 'flux-schnell', prompt: 'A lobby', size: '1024' };
  const entry = {
    organizationId: 'org_1',
    projectId: 'teamproj_1',
    boardFolderId: 'teamfolder_1',
    boardId: 'teamboard_1',
    actorUserId: null,
    ...{ historyFeature: 'text_to_image', historySurface: 'image', displayLabel: 'Image', type: 'TEXT_TO_IMAGE' },
    status: 'success',
    createdAt: '2030-01-01T00:00:00Z',
    result: { assetId: 'a'.repeat(64), mimeType: 'image/png', fileExt: 'png', sizeBytes: 3 },
  };
  const items = [
    { ...entry, historyId: 'known', recipe },
    { ...entry, historyId: 'newer', recipe: { ...recipe, model: 'flux-9', style: 'calm' } },
  ];
  const answer = { schemaVersion: 1, organizationId: 'org_1', items };
  const client = { rpc: async () => ({ data: answer, error: null }) } as unknown as BoardDataClient;
  // The ids have the order of the answer's items, because the repository rejects an answer whose
  // ids differ in number or position.
  const request = { organizationId: 'org_1', historyIds: ['known', 'newer'] };
  const { items: read } = await createTeamHistoryRepository(client).readOrganizationHistoryDetails(request);
  expect(read).toEqual([items[0], { ...items[1], recipe: null }]);
});
