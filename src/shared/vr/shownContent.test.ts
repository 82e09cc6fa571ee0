import { expect, it } from 'vitest';
import { buildVrExportManifest } from './exports/vrExportManifest.ts';
import { withoutHiddenContent } from './shownContent.ts';
import { normalizeVrProject } from './vrProjectSchema.ts';

it('removes notices, photos and options that visitors can not see', () => {
  const image = (assetId: string) => ({ assetId, fileName: `${assetId}.jpg` });
  const tour = normalizeVrProject({
    id: 'vr_project_1',
    notice: { enabled: false, text: 'hidden', html: '<p>hidden</p>' },
    scenes: {
      a: {
        individualOptions: [
          { id: 'oak', image: image('shown_oak') },
          { id: 'unused', image: image('hidden_option') },
        ],
        individualHotspots: [{ id: 'h', individualOptionId: 'oak' }],
        infoHotspots: [
          { id: 'text', mediaType: 'text', image: image('hidden_a'), video: image('hidden_b') },
          { id: 'image', mediaType: 'image', image: image('shown_photo'), video: image('hidden_c') },
        ],
      },
    },
  });
  const shown = tour?.id ? withoutHiddenContent(tour) : null;
  expect(JSON.stringify(shown)).not.toContain('hidden');
  expect(buildVrExportManifest(shown).assets.map(({ assetId }) => assetId)).toEqual(['shown_oak', 'shown_photo']);
});
