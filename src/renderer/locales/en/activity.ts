import type { English } from '../english.ts';
import type korean from '../ko/activity.ts';

const activity: English<typeof korean> = {
  job: {
    preparing: 'Preparing',
    modelDownload: 'Downloading the model',
    working: 'Working on this computer',
    serverAcceptedMessage: 'Request received',
    serverQueuedMessage: 'In queue',
    runningMessage: 'Generating',
    saving: 'Saving',
  },
  download: {
    runningMessage: 'Saving',
    success: 'Saved',
    failed: 'Couldn’t save this',
    open: 'Open',
    notOpened: 'Couldn’t open the file. It may have been moved or deleted.',
  },
  print: {
    creatingPdf: 'Creating the PDF…',
    preparing: 'Preparing to print…',
  },
  others: 'Someone else is generating this',
  unconfirmed: 'Not generated yet',
  unconfirmedDetail: 'Check your internet connection and try again. The same request never runs twice.',
  failed: 'Generation failed',
  refused: 'Couldn’t start',
  remove: 'Remove',
  reword: 'Edit prompt',
  notCancelled: 'It’s almost done and can’t be canceled anymore.',
  arrived: 'A new result was added to your board.',
  openBoard: 'Open board',
  ready: 'Your result is ready.',
  openTool: 'Show',
  failures: {
    neverSent: 'The request didn’t reach the server. Try again; the same request never runs twice.',
    quota: 'You’ve used all your generations for this month. For more, contact us under Support in your account.',
    offline: 'Can’t reach the server. Check your internet connection and try again.',
    source: 'Couldn’t read the source image. Try again once it has been uploaded.',
    shape: 'The selected AI model doesn’t support the shape of this image. Choose another model.',
    tooLarge: 'This image is too large for the selected AI model. Choose a smaller image.',
    refused: 'This prompt can’t be used. Try a different description.',
    prompt: 'Describe the scene you want to create.',
    readOnly: 'You can’t edit this board right now.',
    account: 'You’re signed in to a different account now. Try again.',
    unknown: 'Try again in a moment.',
  },
};

export default activity;
