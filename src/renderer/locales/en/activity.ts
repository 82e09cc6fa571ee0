import type korean from '../ko/activity.ts';

const activity: typeof korean = {
  job: {
    preparing: 'Preparing',
    serverAcceptedMessage: 'Request received',
    serverQueuedMessage: 'Waiting in line',
    runningMessage: 'Generating',
    saving: 'Saving',
  },
  others: 'Somebody else is making this',
  unconfirmed: 'Not made yet',
  unconfirmedDetail: 'Check the connection and try again. The same request is never made twice.',
  failed: 'This could not be made',
  refused: 'This could not be started',
  remove: 'Remove',
  reword: 'Edit words',
  notCancelled: 'It is nearly done and can no longer be cancelled.',
  arrived: 'A new picture has arrived on its board.',
  openBoard: 'Open board',
  failures: {
    quota: 'This month’s generations are used up. Have a look at your plan.',
    offline: 'The server could not be reached. Check the internet connection and try again.',
    source: 'The source picture could not be read. Try again once it is uploaded.',
    refused: 'This cannot be made as it is worded. Try other words.',
    prompt: 'Describe the scene that you want to see.',
    readOnly: 'This board cannot be changed just now.',
    account: 'The signed-in account has changed. Try again.',
    unknown: 'Try again in a moment.',
  },
};

export default activity;
