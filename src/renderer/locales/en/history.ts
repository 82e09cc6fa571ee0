import type { English } from '../english.ts';
import type korean from '../ko/history.ts';

const history: English<typeof korean> = {
  title: 'History',
  search: 'Search history',
  tool: 'Tool',
  allTools: 'All tools',
  month: 'Time',
  anyTime: 'Any time',
  failed: 'Couldn’t load your history.',
  offline: 'You’re offline. Only results saved on this computer are shown.',
  empty: 'No results yet',
  emptyDetail:
    'Images, videos and 3D models that you make with AI tools are collected here. Results for team projects are in the history of each AI tool.',
  nothingFound: 'No results match these filters',
  clearFilters: 'Clear filters',
  card: '{{name}}, {{time}}',
  select: 'Select {{name}}',
  selected_one: '{{count}} selected',
  selected_other: '{{count}} selected',
  clearSelection: 'Clear selection',
  download: 'Download',
  notSaved: 'Couldn’t save the file. Check your internet connection.',
  remove: 'Delete from history',
  removeTitle_one: 'Delete {{count}} result from your history?',
  removeTitle_other: 'Delete {{count}} results from your history?',
  removeMessage: 'Images on your boards stay there.',
  removeConfirm: 'Delete',
  notRemoved: 'Couldn’t delete this. Try again in a moment.',
  previous: 'Previous result',
  next: 'Next result',
  edit: 'Edit settings',
  noSettings: 'The settings of this tool can’t be reopened.',
  share: 'Publish to gallery',
  notPublishable: 'Results of this tool can’t be published to the gallery.',
  copyPrompt: 'Copy prompt',
  promptCopied: 'Prompt copied.',
  facts: {
    prompt: 'Prompt',
    product: 'Feature',
    engine: 'Model',
    created: 'Created',
    board: 'Board',
  },
};

export default history;
