import type { LooseRecord } from '../../../../shared/records/looseValues.ts';

interface EditPayload {
  img2imgEdit: LooseRecord;
  requestPolicy: LooseRecord;
}

/** Lists the masks that the user has drawn, so that the server can match them to their requests. */
export function attachManualEditMasks(payload: EditPayload, masks: readonly LooseRecord[]): EditPayload {
  const manualEditMasks = masks
    .filter(({ role }) => role === 'manual-edit-mask')
    .map(({ requestId, requestIndex, label, regionIds }) => ({ requestId, requestIndex, label, regionIds }));
  const attached = { attachedManualRegionMask: manualEditMasks.length > 0, manualEditMasks };
  return {
    img2imgEdit: { ...payload.img2imgEdit, ...attached },
    requestPolicy: { ...payload.requestPolicy, ...attached },
  };
}
