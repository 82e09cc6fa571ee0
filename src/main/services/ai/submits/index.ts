/** What the pages ask the AI server for, by channel. */
import { submitHost } from './submitHost.ts';
import { createTextToImageSubmit } from './textToImageHandler.ts';

export const handleTextToImageSubmit = createTextToImageSubmit(submitHost);
