/** `npm run bench` runs all benchmarks, `npm run bench -- start board` only the named ones. */
import { spawnSync } from 'node:child_process';
import { measureAssets } from './assets.ts';
import { measureBoardFrames } from './boardFrames.ts';
import { measureBoardSizes } from './boardSizes.ts';
import { measureBridge } from './bridge.ts';
import { measureBrushing } from './brushing/measureBrushing.ts';
import { measureCsvImport } from './csvImport.ts';
import { measureDrawings } from './drawings.ts';
import { measureDroppedPhotographs } from './droppedPhotographs.ts';
import { measureFileTransfers } from './fileTransfers.ts';
import { measurePainting } from './imageEditor/measurePainting.ts';
import { measureManyProjects } from './manyProjects.ts';
import { measureMemory } from './memory.ts';
import { measurePictureMemory } from './pictureMemory.ts';
import { measurePresentations } from './presentations.ts';
import { measureProjects } from './projects.ts';
import { measureRetouch } from './retouch.ts';
import { measureInSeparateProcess } from './separateProcess.ts';
import { measureSharedBoards } from './sharedBoards/measureSharedBoards.ts';
import { measureSlideDrags } from './slideDrags.ts';
import { measureSlidePdfs } from './slidePdfs.ts';
import { measureStart } from './start.ts';
import { type Measured, printTable } from './table.ts';
import { measureTourExports } from './tourExports.ts';
import { measureTours } from './tours.ts';
import { measureViewer } from './tourViewer/measureViewer.ts';
import { measureTyping } from './typing.ts';

/**
 * The keys are the names accepted on the command line, and their order is the order of a full run.
 * Each title is printed above the rows that its function returns. A new benchmark needs an entry
 * here to be run at all.
 */
const BENCHMARKS: Record<string, [title: string, measure: () => Promise<Measured[]>]> = {
  start: ['An everyday start, beside the bare browser with an empty page', measureStart],
  home: ['The home screen with 500 projects, beside one with 5', measureManyProjects],
  memory: ['Memory of all processes, beside a bare browser and a bare Node process', measureMemory],
  bridge: ['Page to main process, beside a bare WebSocket', measureBridge],
  assets: ['Pictures, beside bare hashing, flushing and encoding of the same files', measureAssets],
  layers: [
    'The layer engine with 24 megapixels, beside the longest pause that nobody notices',
    () => measureInSeparateProcess(new URL('./layers/enginePauses.ts', import.meta.url)),
  ],
  pauses: [
    'The longest pause of the main process, beside one that nobody notices',
    async () => [
      ...(await measureInSeparateProcess(new URL('./mainProcessPauses.ts', import.meta.url))),
      ...(await measureDroppedPhotographs()),
    ],
  ],
  transfers: ['A file of 1 GiB to the file library and back, beside hashing and streaming it', measureFileTransfers],
  tours: ['Tours, beside the bare image library', measureTours],
  tourExports: ['Leaving the program: a tour of 1 GiB, beside hashing and copying its files', measureTourExports],
  viewer: ['The viewer of tours, beside the bare panorama library', measureViewer],
  projects: ['Projects and boards, beside the bare database query', measureProjects],
  drawings: ['A slide document of 200 pages, beside one of 5', measureDrawings],
  slideDrags: ['Dragging among 1,000 objects of a slide, beside the bare canvas library', measureSlideDrags],
  slidePdfs: [
    'Importing slides with photos and saving them as a PDF, beside bare encoding and printing',
    measureSlidePdfs,
  ],
  csvImport: ['A CSV file of 32 MiB dropped on a board of the program', measureCsvImport],
  presentations: ['Presentations, beside bare unzipping and XML parsing', measurePresentations],
  board: ['Frames of a board with 4,000 nodes, beside empty boxes', measureBoardFrames],
  boardSizes: ['A board with 4,000 nodes, beside one with 100', measureBoardSizes],
  sharedBoards: ['A shared board with 4,000 nodes, beside one with 100', measureSharedBoards],
  retouch: ['Adjusting a photograph of 24 megapixels', measureRetouch],
  painting: ['Painting on an image document of 24 megapixels, beside a bare canvas', measurePainting],
  brushing: ['The brush on a photograph of 3000 × 2000 pixels, beside a bare canvas', measureBrushing],
  typing: ['A key typed in a large document, beside the same key in a small one', measureTyping],
  pictures: ['800 pictures on a board, beside pictures held whole', measurePictureMemory],
};

/**
 * The first two arguments are the Node program and this script. After `npm run bench -- start
 * board`, the rest is start and board.
 */
const chosen = process.argv.slice(2);
/**
 * All names are checked before anything runs, so a typing mistake in the last one doesn't show up
 * only after the others have taken their time.
 */
const unknown = chosen.filter((name) => !(name in BENCHMARKS));
if (unknown.length > 0) {
  console.error(`Unknown: ${unknown.join(', ')}. There are: ${Object.keys(BENCHMARKS).join(', ')}`);
  process.exit(1);
}
/**
 * Without names, all benchmarks run. A name given twice stays in the list twice and runs twice.
 */
const names = chosen.length ? chosen : Object.keys(BENCHMARKS);
/**
 * A single name is measured right here, and several names are handed to child processes below.
 * Each child gets exactly one name and so takes this branch, which keeps it from starting children
 * of its own.
 */
const single = names.length === 1 && BENCHMARKS[`${names[0]}`];
if (single) {
  const [title, measure] = single;
  // If the benchmark throws, the error ends this process with a code other than 0. The parent
  // process recognizes a failure by that.
  printTable(title, await measure());
  // Ends the process even if the benchmark has left a timer or a connection open. It also keeps
  // control from reaching the part below, where a child would start itself again without end.
  process.exit(0);
}
// Run each benchmark in its own process. Otherwise it would have to collect the garbage of earlier ones, and a failure
// would stop all the others.
const failed = names.filter((name) => {
  // The call blocks until the child has ended, so two benchmarks never compete for the processor.
  // The child inherits the output streams, so its table appears directly in this terminal.
  const { status } = spawnSync(process.execPath, [import.meta.filename, name], { stdio: 'inherit' });
  // The status is null when a signal ended the child, and that counts as a failure too. The filter
  // thus runs the benchmarks in order and keeps the names of those that failed.
  return status !== 0;
});
if (failed.length) console.error(`\nFailed: ${failed.join(', ')}`);
// One failure is enough for code 1. If only board fails out of start and board, the line above
// names board, and the table of start has already been printed.
process.exit(failed.length ? 1 : 0);
