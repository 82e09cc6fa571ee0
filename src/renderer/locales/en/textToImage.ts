import type { English } from '../english.ts';
import type korean from '../ko/textToImage.ts';

const textToImage: English<typeof korean> = {
  title: 'Create image',
  placeholder: 'Describe the scene you want to create',
  prompt: 'Prompt',
  generate: 'Create',
  model: 'Model',
  aspect: 'Aspect ratio',
  reference: 'Reference {{name}}',
  referencePrompt: 'What to use from this image',
  referencePromptHint: 'For example: brass legs and a round shade',
  removeReference: 'Remove reference',
  addSelected: 'Use selected image',
  history: 'Created images',
  openPage: 'Open full screen',
  putOnBoard: 'Add to board',
  reuse: 'Reuse prompt',
  removeEntry: 'Remove from history',
  entryMenu: 'Options for {{name}}',
  noPrompt: 'No prompt was saved for this image.',
  notRemoved: 'Couldn’t remove it. Try again in a moment.',
  filter: 'Filter by tool',
  allTools: 'All tools',
  more: 'Show more',
  historyFailed: 'Couldn’t load your images.',
  historyEmpty: 'No images yet',
  historyEmptyDetail: 'Images you create with AI will appear here.',
  board: 'Add results to',
  noBoard: 'Choose a board',
  showOnBoard: 'Show on board',
  canvasEmpty: 'Describe a scene, then click Create',
  canvasEmptyDetail: 'The result is also added to the selected board.',
};

export default textToImage;
