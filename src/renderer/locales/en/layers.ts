import type { English } from '../english.ts';
import type korean from '../ko/layers.ts';

const layers: English<typeof korean> = {
  title: 'Layers',
  action: 'Layers',
  empty: 'No layers yet',
  emptyDetail: 'AI edits of an image are added here, as layers over the original.',
  choose: 'Select an image',
  layer: 'Layer {{number}}',
  original: 'Original',
  show: 'Show layer',
  hide: 'Hide layer',
  up: 'Bring forward',
  down: 'Send backward',
  rename: 'Rename',
  remove: 'Delete layer',
  opacity: 'Opacity',
  brightness: 'Brightness',
  contrast: 'Contrast',
  temperature: 'Temperature',
  saveFile: 'Save as file',
  newPicture: 'Add as new image',
  keepAsLayer: 'Add as a layer of the image',
  running: 'Creating layer',
  notSaved: 'Couldn’t save the changes to the layers.',
  unreachable: 'Couldn’t load the images of these layers. Check your internet connection and try again.',
  notPlaced: 'Couldn’t add the result as a layer. You can find it under Generate > Created images.',
  pictureGone:
    'The image was deleted or moved before its edit was ready. You can find the result under Generate > Created images.',
  pictureChanged:
    'The image was cropped or replaced before its edit was ready, so no layer was added. You can find the result under Generate > Created images.',
  full: 'This image already has the maximum number of layers. You can find the result under Generate > Created images.',
  nothingChanged: 'The result changes nothing, so no layer was added. You can find it under Generate > Created images.',
  failed: 'Couldn’t create the layer',
};

export default layers;
