import type { LooseRecord } from '../../../../shared/records/looseValues.ts';

interface EditPayload {
  img2imgEdit: LooseRecord;
  requestPolicy: LooseRecord;
}

/** Adds a list of the masks to the request, so that the server can assign them to the requested changes. */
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
