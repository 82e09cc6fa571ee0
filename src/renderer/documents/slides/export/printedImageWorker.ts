import { serveTasks } from '../../../platform/workers/serveTasks.ts';
import { type PrintedImage, printedImage } from './printedImages.ts';

export type PrintedImageTasks = { convert: { argument: { image: Blob; width: number }; answer: PrintedImage } };

serveTasks<PrintedImageTasks>({ convert: printedImage });
