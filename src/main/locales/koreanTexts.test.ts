import { globSync, readFileSync } from 'node:fs';
import { expect, it } from 'vitest';

/** Why these files contain Korean texts although they are not in `locales`. */
const EXCEPTIONS: Readonly<Record<string, readonly string[]>> = {
  'has both languages, but is also used where the locales are missing': [
    'src/desktop/system/dialogs/pageDialogs.ts',
    'src/main/services/vr/exports/offlineTour.ts',
    'src/shared/constants/closePromptTexts.ts',
    'src/shared/library/online/folderGroups.ts',
    'src/shared/vr/vrTexts.ts',
  ],
  'stored names and default values, which the windows translate': [
    'src/main/services/project/team/teamRecords.ts',
    'src/shared/vr/constants/vrOptionConstants.ts',
    'src/shared/vr/constants/vrProjectConstants.ts',
  ],
  'stored names that are the same in all languages': [
    'src/main/services/drawing/sync/replaceLocal.ts',
    'src/main/services/vr/projects/vrBuilderCoordinator.ts',
    'src/shared/vr/types.ts',
  ],
  'messages of errors whose codes have texts in the windows': [
    'src/main/services/ai/images/preparedAssets.ts',
    'src/main/services/ai/images/providerInput/gptImage25InputPadding.ts',
    'src/main/services/ai/images/providerInput/gptImage25InputPreparer.ts',
    'src/main/services/ai/images/providerInput/materialVisualizerInputPreparer.ts',
    'src/main/services/assetLifecycle/maintenanceService.ts',
    'src/shared/ai/upscalePolicy.ts',
  ],
  'messages for developers and for the AI that writes slides': [
    'src/main/db/index.ts',
    'src/shared/drawing/slideDraft/slideDraft.ts',
    'src/shared/drawing/slideDraft/slideDraftElements.ts',
    'src/shared/drawing/slideDraft/slideDraftReader.ts',
    'src/shared/drawing/slideDraft/slideDraftRuns.ts',
    'src/shared/drawing/slideDraft/slideDraftTableRows.ts',
  ],
  'Korean documents and input': [
    'src/desktop/windows/pageWatch.ts',
    'src/main/services/project/sharing/folderPeople.ts',
    'src/shared/ai/editVocabulary.ts',
    'src/shared/history/canonicalHistoryMetadata.ts',
    'src/shared/office/amountCell.ts',
    'src/shared/pages/estimateTexts.ts',
    'src/shared/records/lengths.ts',
    'src/shared/teams/teamValues.ts',
  ],
};

/** Log lines and comments are not for users. */
const NOT_SHOWN = /^\s*(\/?\*|\/\/)|\bconsole\.|\s\/\/ /;

it('has Korean texts for users only in the locales, which also have them in English', () => {
  const files = globSync('src/{main,shared,desktop}/**/*.ts', {
    exclude: ['**/locales/**', '**/*.test.ts', '**/test*.ts'],
  });
  const isShown = (line: string) => /\p{Script=Hangul}/u.test(line) && !NOT_SHOWN.test(line);
  const korean = files.filter((file) => readFileSync(file, 'utf8').split('\n').some(isShown));
  expect(korean.map((file) => file.replaceAll('\\', '/')).sort()).toEqual(Object.values(EXCEPTIONS).flat().sort());
});
