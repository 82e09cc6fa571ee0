/** Measures the room in a photo with the geometry model. */
import { serveTasks } from '../../../platform/workers/serveTasks.ts';
import { letterboxOf, withoutBorders } from '../geometry/letterbox.ts';
import { type MeasuredRoom, measureRoom } from '../geometry/measureRoom.ts';
import { readMoge2Outputs } from '../geometry/moge2Outputs.ts';
import type { ModelTasks } from '../runModel.ts';
import { penOf, planarOf } from './pixels.ts';
import { createModelSession, loadRuntime } from './runtime.ts';

/** The number of tokens in which the model sees the picture. More tokens give finer results. */
const PIXELS_PER_TOKEN = 14 * 14;

serveTasks<ModelTasks<MeasuredRoom>>({
  async run({ bitmap, model, wasmBasePath }) {
    const runtime = await loadRuntime(wasmBasePath);
    const session = await createModelSession(runtime, model);
    const { input, content } = letterboxOf(bitmap);
    const pen = penOf(new OffscreenCanvas(input.width, input.height));
    // The gray stays visible wherever the content does not cover the input.
    pen.fillStyle = '#808080';
    pen.fillRect(0, 0, input.width, input.height);
    pen.drawImage(bitmap, content.x, content.y, content.width, content.height);
    const { data } = pen.getImageData(0, 0, input.width, input.height);
    // This maps 0 to 255 onto 0 to 1, so the gray border of 128 becomes about 0.502.
    const pixels = planarOf(data, { mean: [0, 0, 0], deviation: [255, 255, 255] });
    // An input of 518 by 518 pixels would give 268324 / 196 = 1369 tokens. The rounding is
    // required, because `BigInt` throws on a fraction.
    const tokens = BigInt(Math.round((input.width * input.height) / PIXELS_PER_TOKEN));
    // The height comes before the width in the image shape. The empty shape makes the number of
    // tokens a scalar.
    const outputs = await session.run({
      image: new runtime.Tensor('float32', pixels, [1, 3, input.height, input.width]),
      num_tokens: new runtime.Tensor('int64', BigInt64Array.of(tokens), []),
    });
    // The borders are removed before measuring, so that the gray area does not count as part of
    // the room.
    return measureRoom(withoutBorders(readMoge2Outputs(outputs), content));
  },
});
