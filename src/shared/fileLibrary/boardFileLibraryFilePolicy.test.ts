/*
 * Covers the two steps of the policy: whether a name is allowed, and which group its extension
 * belongs to. `libraryFileFormat` runs the name check first, so names in the format tests must be
 * valid to reach the lookup.
 */
import { expect, test } from 'vitest';
import { libraryFileFormat, requireLibraryFileName } from './boardFileLibraryFilePolicy.ts';
import { boardFileLibraryFormats } from './boardFileLibraryFormats.ts';

test.each([
  ['Photo.JPG', 'image', '.jpg'],
  ['model.3dm.bak', 'native3d', '.3dm.bak'],
  ['scene.blend3', 'native3d', '.blend3'],
  ['scene.blend12', 'native3d', '.blend12'],
  ['텍스처.tar.gz', 'archive', '.tar.gz'],
  ['com10.png', 'image', '.png'],
])('%s belongs to the group %s', (name, group, extension) => {
  expect(libraryFileFormat(name)).toEqual({ group, extension });
});

// A format needs at least one character before the extension, and the number of a Blender backup
// can't start with 0.
test.each(['.png', 'scene.blend0', 'scene.blend01', '.blend1', 'setup.exe', 'page.html'])(
  '%s has no format',
  (name) => {
    expect(() => libraryFileFormat(name)).toThrow('file_library_format_unsupported');
  },
);

test.each([
  ...[
    '',
    ' a.png',
    'a.png ',
    'a.png.',
    'CON.txt',
    'lpt1',
    'com9.png',
    'a\n.png',
    'a<b.png',
    '..\\a.png',
    'a\u202egnp.exe',
  ],
  '가'.repeat(81),
  null,
])('rejects the name %j', (name) => {
  expect(() => requireLibraryFileName(name)).toThrow('file_library_name_invalid');
});

// Each of these letters takes three bytes in UTF-8, so 80 make exactly 240, while the 81 rejected
// above make 243. "console" only begins like the device name "con".
test('accepts names at the length limits', () => {
  for (const name of ['console.txt', '가'.repeat(80)]) expect(requireLibraryFileName(name)).toBe(name);
});

test('lists every extension in only one group', () => {
  const extensions = Object.values(boardFileLibraryFormats).flat();
  expect(extensions.filter((extension, index) => extensions.indexOf(extension) !== index)).toEqual([]);
});
