/** Detects the lines in a picture. */
import { codedError } from '../../../../shared/errors/codedError.ts';
import { serveTasks } from '../../../platform/workers/serveTasks.ts';
import { type DetectedLine, findLines } from '../lines/findLines.ts';
import type { ModelTasks } from '../runModel.ts';
import { readSquare } from './pixels.ts';
import { createModelSession, loadRuntime } from './runtime.ts';

const SIDE = 320;
const GRID = 160;

serveTasks<ModelTasks<DetectedLine[]>>({
  async run({ bitmap, model, wasmBasePath }) {
    const runtime = await loadRuntime(wasmBasePath);
    const session = await createModelSession(runtime, model);
    // The colors stay in the range from 0 to 255 and in RGBA order. Only the alpha values, at
    // index 3, 7, 11 and so on, are replaced by 1.
    const pixels = Float32Array.from(readSquare(bitmap, SIDE), (value, index) => (index % 4 === 3 ? 1 : value));
    // The channels come last in this shape, so the interleaved pixels fit without being split into
    // planes.
    const input = new runtime.Tensor('float32', pixels, [1, SIDE, SIDE, 4]);
    const { scores, offsets } = await session.run({ 'input_image_with_alpha:0': input });
    // Both outputs are needed. A missing one fails here with a clear code instead of inside
    // `findLines`.
    if (!(scores?.data instanceof Float32Array) || !(offsets?.data instanceof Float32Array)) {
      throw codedError('line_model_output_invalid');
    }
    return findLines(scores.data, offsets.data, GRID);
  },
});
