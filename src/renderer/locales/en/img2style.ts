import type { English } from '../english.ts';
import type korean from '../ko/img2style.ts';

const img2style: English<typeof korean> = {
  selectPicture: 'Select an image on the board',
  domains: { interior: 'Interior', architecture: 'Architecture' },
  wishes: 'Additional details (optional)',
  run: 'Apply',
};

export default img2style;
