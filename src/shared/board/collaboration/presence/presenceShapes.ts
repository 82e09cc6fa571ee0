/** The schema of presence: what one person on a shared board shows to the others. */
import { z } from 'zod';
import { isBoundedId } from '../../content/recordRules.ts';
import { MAX_LIVE_DRAG_COORDINATE, MAX_LIVE_DRAG_NODES } from '../../geometry/liveDrags.ts';

export const MAX_AWARENESS_SELECTION = 200;

const coordinate = z.number().min(-MAX_LIVE_DRAG_COORDINATE).max(MAX_LIVE_DRAG_COORDINATE);
const isDistinct = (values: readonly unknown[]) => new Set(values).size === values.length;

export const boundedId = z.string().refine(isBoundedId);

export const presenceShapes = {
  cursor: z
    .strictObject({ x: coordinate, y: coordinate })
    .nullish()
    .transform((cursor) => cursor ?? null),
  selection: z.array(boundedId).max(MAX_AWARENESS_SELECTION).refine(isDistinct),
  drag: z
    .strictObject({
      sequence: z.int().min(1),
      released: z.boolean(),
      nodes: z
        .array(
          z.strictObject({ nodeId: boundedId, x: coordinate, y: coordinate, baseX: coordinate, baseY: coordinate }),
        )
        .min(1)
        .max(MAX_LIVE_DRAG_NODES)
        .refine((nodes) => isDistinct(nodes.map(({ nodeId }) => nodeId))),
    })
    .nullish(),
  editingNodeId: boundedId.nullish(),
};
