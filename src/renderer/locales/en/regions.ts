import type { English } from '../english.ts';
import type korean from '../ko/regions.ts';

const regions: English<typeof korean> = {
  areas: 'Areas to edit',
  areasHint:
    'Paint the parts to change with the brush or the polygon, or click an object. You can change several areas at once.',
  area: 'Area {{number}}',
  surfaces: {
    wall: 'Wall',
    floor: 'Floor',
    ceiling: 'Ceiling',
    window: 'Window',
    rug: 'Rug',
    glass: 'Glass',
    object: 'Object',
  },
  addArea: 'Add area',
  removeArea: 'Delete {{name}}',
  chooseArea: 'Select area {{number}}',
  request: 'Request for {{name}}',
  requestPlaceholder: 'For example: change to light oak flooring',
  reference: 'Reference image',
  addReference: 'Add reference image',
  removeReference: 'Remove reference image',
  whole: 'Whole image',
  wholePlaceholder: 'For example: warm evening light',
  picture: 'Image to edit',
  analyze: 'Find areas',
  analyzeAgain: 'Find areas again',
  steps: {
    scene: 'Analyzing the image',
    exterior: 'Analyzing the exterior',
    wall: 'Looking for walls',
    ceiling: 'Looking for the ceiling',
    floor: 'Looking for the floor',
  },
  nothingFound: 'No areas were found. Select them yourself.',
  analysisFailed: 'Couldn’t analyze the image',
  analysisLimit: 'You have used all analyses for today. You can still select areas yourself.',
  run: 'Edit areas',
  locked: 'This image can’t be edited because it is locked or has too many layers.',
  changeRequest: 'Change request',
  nextArea: 'Keep editing',
};

export default regions;
