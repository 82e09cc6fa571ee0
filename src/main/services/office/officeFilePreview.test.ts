import { expect, test, vi } from 'vitest';
import { writeZip } from '../../../../server/shared/officeFormats/zipWrite.ts';
import { readOfficeFilePreview } from './officeFilePreview.ts';

const PNG = Uint8Array.of(0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a, 1);
const JPEG = Uint8Array.of(0xff, 0xd8, 0xff, 1);

test.each([
  ['hwpx', 'Preview/PrvImage.png', PNG, true],
  // Hangul gives some JPEG images this name.
  ['hwpx', 'Preview/PrvImage.png', JPEG, true],
  ['pptx', 'docProps/thumbnail.jpeg', JPEG, true],
  ['pptx', 'docProps/thumbnail.jpeg', Uint8Array.of(1, 2), false],
  ['docx', 'docProps/thumbnail.png', PNG, false],
] as const)('reads the preview of a %s file from %s', async (kind, name, data, isFound) => {
  const jpegToPng = vi.fn(async () => PNG);
  const preview = await readOfficeFilePreview(kind, writeZip([{ name, data }]), { jpegToPng });
  expect(preview && [...preview]).toEqual(isFound ? [...PNG] : null);
});
