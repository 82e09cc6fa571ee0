/**
 * Uploads an image, and kills the process right before a given step. Each request to the server and each change of a
 * journal file is a step. Exits with code 0 if the upload finished before that step.
 */
import { createHash } from 'node:crypto';
import { createAccountWriteLeaseClient } from '../../src/main/services/account/accountWriteLeaseClient.ts';
import { requestJson } from '../../src/main/services/ai/server/paidAiServerClient.ts';
import { createAssetUploadRecoveryJournal } from '../../src/main/services/file/assets/upload/assetUploadRecoveryJournal.ts';
import { createAssetUploadServerClient } from '../../src/main/services/file/assets/upload/assetUploadServerClient.ts';
import { createAssetUploadServerExecution } from '../../src/main/services/file/assets/upload/assetUploadServerExecution.ts';
import { localFileStorageService as files } from '../../src/main/services/storage/localFileStorageService.ts';
import { authSessionProvider as provider } from '../../src/main/supabase/auth/authSessionProvider.ts';
import { bindAppPaths } from '../../src/main/utils/appPaths.ts';
import { httpFetch } from '../../src/main/utils/http.ts';

/**
 * Takes the data folder, the text to upload and the step from the command line, and the session
 * from the environment. The requests, the fetches and two file operations of the journal are
 * wrapped so that they share one countdown. The upload itself runs through the program's own
 * clients and journal.
 */
const [userDataFolder = '', text = '', lastStep = '0'] = process.argv.slice(2);
/**
 * With 0, the first step already makes this -1, so the countdown never hits 0 and the upload runs
 * to its end.
 */
let stepsLeft = Number(lastStep);

/**
 * Counts before the step runs: with 3, two steps are carried out and the third never starts.
 * SIGKILL can't be caught, so no `finally` block tidies up.
 */
function killAtStep<Arguments extends unknown[], Result>(step: (...given: Arguments) => Result) {
  return (...given: Arguments): Result => {
    stepsLeft -= 1;
    if (stepsLeft === 0) process.kill(process.pid, 'SIGKILL');
    return step(...given);
  };
}

bindAppPaths({ userDataFolder, packaged: false, platform: process.platform });
provider.beginSessionIncarnation(JSON.parse(process.env.TEST_SESSION ?? ''));
const interruptedRequest = killAtStep(requestJson);
const { upload } = createAssetUploadServerExecution({
  leaseClient: createAccountWriteLeaseClient({ requestJson: interruptedRequest }),
  uploadClient: createAssetUploadServerClient({ requestJson: interruptedRequest, fetchImpl: killAtStep(httpFetch) }),
  journal: createAssetUploadRecoveryJournal({
    userDataDir: userDataFolder,
    storage: { ...files, link: killAtStep(files.link), removeFile: killAtStep(files.removeFile) },
  }),
});

const buffer = Buffer.from(text);
const expectedAccountScope = provider.captureAccountScope();
// The id is the hash of the bytes, so another run with the same text uploads the same asset.
await upload({
  expectedUserId: expectedAccountScope.userId ?? '',
  expectedAccountScope,
  assetId: createHash('sha256').update(buffer).digest('hex'),
  buffer,
  mimeType: 'image/png',
  fileExt: 'png',
});
// Reached only if the upload succeeds. A rejected upload ends the process with another code.
process.exit(0);
