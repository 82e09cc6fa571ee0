import type korean from '../ko/img2style.ts';

const img2style: typeof korean = {
  selectPicture: 'Select one picture on the board',
  domains: { interior: 'Interior', architecture: 'Architecture' },
  categories: {
    Mood: 'Mood',
    Material: 'Material',
    Drawing: 'Drawing',
    Camera: 'Camera',
    Presentation: 'Presentation',
  },
  wishes: 'Anything else? (optional)',
  run: 'Apply',
};

export default img2style;
