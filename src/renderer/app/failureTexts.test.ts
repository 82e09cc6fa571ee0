// @vitest-environment jsdom
import { expect, it } from 'vitest';
import { codedError } from '../../shared/errors/codedError.ts';
import { boardDocumentErrorText } from '../board/files/documentNode.ts';
import { describeOfficeError } from '../documents/office/officeCalls.ts';
import { describeSlideError } from '../documents/slides/errorTexts.ts';
import { libraryErrorText } from '../library/files/libraryCalls.ts';
import { startTexts, textOf } from '../locales/index.ts';
import { publishFailureText } from '../vr/builder/publishing/publishCalls.ts';
import { failureText } from '../vr/builder/tour/failureText.ts';

const EXPIRED = codedError('auth_session_expired', { message: 'Please sign in before starting a paid AI job.' });

it.each<[string, () => string, RegExp]>([
  ['slides on a full disk', () => describeSlideError('ENOSPC'), /disk is full/],
  ['slides of a full team', () => describeSlideError(codedError('team_storage_quota_exceeded')), /team’s storage/],
  ['office files', () => describeOfficeError(EXPIRED), /Sign in again/],
  ['documents on boards', () => boardDocumentErrorText(EXPIRED, textOf), /Sign in again/],
  ['the file library', () => libraryErrorText('auth_session_unavailable'), /internet connection/],
  ['tours', () => failureText('auth_session_expired'), /Sign in again/],
  ['published tours', () => publishFailureText('http_503'), /server has a problem/],
  ['an unknown error', () => publishFailureText('vr_unknown'), /contact support/],
])('names the cause of a failure: %s', async (_area, describe, expected) => {
  const namespaces = ['canvas', 'fileLibrary', 'markup', 'officeFiles', 'vrBuilder', 'vrPublishing'] as const;
  await startTexts({ value: () => 'en', subscribe: () => {} }, [...namespaces]);
  expect(describe()).toMatch(expected);
});
