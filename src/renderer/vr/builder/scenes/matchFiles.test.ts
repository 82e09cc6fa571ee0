import { expect, it } from 'vitest';
import { createVrScene } from '../../../../shared/vr/scenes.ts';
import { createEmptyVrProject } from '../../../../shared/vr/vrProjectSchema.ts';
import { addScene } from '../tour/tourEdits.ts';
import { matchFilesToScenes, scenesForOption } from './matchFiles.ts';

const scenes = ['Living room', 'Room 1', 'Room 12', '거실', '03 Hall', '05 Hall'].map((name) => ({
  id: name,
  name,
  hasImage: name === 'Room 1',
}));

it.each<[string, string[], (string | null)[]]>([
  [
    'by name',
    ['room-12 evening.jpg', 'LIVING ROOM_evening.jpg', 'Garden.jpg', 'Room 1.jpg', '거실 저녁.jpg'.normalize('NFD')],
    ['Room 12', 'Living room', null, 'Room 1', '거실'],
  ],
  ['only if the name is clear', ['Hall oak.jpg', 'Room.jpg'], [null, null]],
  [
    'by number if the names are the same',
    ['Hall oak.jpg', '05 Hall oak.jpg', '03 Hall oak.jpg'],
    [null, '05 Hall', '03 Hall'],
  ],
  ['only once', ['Room 12 a.jpg', 'Room 12 b.jpg'], ['Room 12', null]],
  [
    'in order if no name matches and each scene gets a photo',
    ['DSC_1.jpg', 'DSC_2.jpg', 'DSC_3.jpg', 'DSC_4.jpg', 'DSC_5.jpg'],
    ['Living room', 'Room 12', '거실', '03 Hall', '05 Hall'],
  ],
  ['not in order if there are fewer photos', ['DSC_1.jpg', 'DSC_2.jpg'], [null, null]],
])('assigns photos to scenes %s', (_case, fileNames, expected) => {
  expect(matchFilesToScenes(fileNames, scenes)).toEqual(expected);
});

it.each([
  [
    ['거실_화이트', '욕실_화이트', '주방_화이트'],
    ['거실_그레이.jpg', '주방_그레이.jpg'],
    ['거실_화이트', '주방_화이트'],
  ],
  [
    ['침실1_A안', '침실2_A안'],
    ['침실2_B안.jpg', '테라스_B안.jpg'],
    ['침실2_A안', null],
  ],
  [
    ['01 Bedroom 1_white', '02 Bedroom 2_white', '03 Hall_white'],
    ['Bedroom 2_oak.jpg', 'Bedroom 3_oak.jpg', 'Hall_oak.jpg'],
    ['02 Bedroom 2_white', null, '03 Hall_white'],
  ],
  [['Bedroom 1_white', 'Bedroom 2_white'], ['Bedroom 3_oak.jpg'], [null]],
  [['1 Room', '2 Room'], ['12 Room.jpg'], [null]],
  [[], ['Hall.jpg'], [null]],
])('assigns photos to scenes that are named by their first photos: %j', (names, fileNames, expected) => {
  const named = names.map((name) => ({ id: name, name, hasImage: false }));
  expect(matchFilesToScenes(fileNames, named)).toEqual(expected);
});

it.each(['a', 'b'])('assigns photos to the scenes of the shown type: %s', (typeId) => {
  const project = ['a', 'b'].reduce(
    (tour, id) => addScene(createVrScene({ id: `hall ${id}`, name: 'Hall', typeId: id }))(tour),
    createEmptyVrProject('Loft'),
  );
  expect(matchFilesToScenes(['Hall night.jpg'], scenesForOption(project, 'night', typeId))).toEqual([`hall ${typeId}`]);
});
