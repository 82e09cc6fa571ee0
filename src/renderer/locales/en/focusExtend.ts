import type { English } from '../english.ts';
import type korean from '../ko/focusExtend.ts';

const focusExtend: English<typeof korean> = {
  hint: 'A frame inside the image redraws that part with more detail. A frame beyond its edges fills the new space.',
  focusMiddle: 'Focus on the middle',
  extendAll: 'Extend all sides',
  ratio: 'Frame ratio',
  frame: 'Frame',
  subject: {
    title: 'Subject',
    hint: 'Focusing then redraws only the subject. Extending keeps it as it is.',
    mark: 'Mark subject',
    done: 'Back to frame',
    clear: 'Clear marks',
  },
  runFocus: 'Create detail image',
  runExtend: 'Extend image',
  merge: { redrawPrompt: 'What to redraw', fillPrompt: 'What to fill in' },
  controls: {
    promptPlaceholder: {
      focus: 'For example: bring out the texture of the sofa fabric',
      extend: 'For example: continue with a large window and plants on the left',
    },
  },
};

export default focusExtend;
