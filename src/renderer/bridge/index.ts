/**
 * The pages' one road to the main process. An operation asks `hasDesktopBridge` first, sends the signed-in user as
 * `expectedUserId`, and takes `invoke` among its dependencies where another transport should be able to drive it.
 */
export {
  type AccountScope,
  captureAccountScope,
  currentAccount,
  currentExpectedUserId,
  isAccountScopeCurrent,
  subscribeAccount,
} from './account.ts';
export { type InvokeMain, invokeMain, invokeMainSync, type OnMainEvent, onMainEvent, sendToMain } from './calls.ts';
export { chooseFiles, pickFolderFiles } from './chooseFiles.ts';
export { BRIDGE_MISSING, hasDesktopBridge, isFlagOn, pathForFile } from './desktopBridge.ts';
export { expectedUserIdFor, isAccountMismatch, REMOTE_UNAVAILABLE } from './fence.ts';
export { createPromiseCache } from './promiseCache.ts';
export { useMainEvent } from './useMainEvent.ts';
