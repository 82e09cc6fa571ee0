/*
 * Checks the analysis and segmentation handlers against a host whose server calls are replaced by
 * one scripted function. That function records each request and then returns or throws the given
 * answer, so a test can check both what was sent and what came back. The last test calls the
 * conversion of free text to mask keywords directly, without a host.
 */
import { describe, expect, it } from 'vitest';
import type { LooseRecord } from '../../../../shared/records/looseValues.ts';
import { normalizeSamPrompt } from '../images/samKeywords.ts';
import { createSceneAnalysis, createSegmentation } from './geminiAnalysisHandler.ts';
import { createTestHost, serverFailure, USER } from './testHost.ts';

/**
 * Both server calls share the same function and the same list, so a test needs only one answer for
 * either handler.
 */
function createHost(answer: LooseRecord | Error) {
  const { host } = createTestHost();
  const asked: LooseRecord[] = [];
  const ask = async (request: object) => {
    // Stores a copy, so that later changes to the fields of the request don't alter what was
    // recorded.
    asked.push({ ...request });
    if (answer instanceof Error) throw answer;
    return answer;
  };
  return { asked, host: { ...host, server: { ...host.server, analyzeScene: ask, segmentFalSam: ask } } };
}

describe('the analysis of an image', () => {
  // The first three become lower case with hyphens and without outer spaces. "Kitchen" shows that
  // other names are sent on unchanged.
  it.each([
    ['Detail_Edit', 'detail-edit'],
    ['material surfaces', 'material-surfaces'],
    [' Exterior ', 'exterior'],
    ['Kitchen', 'Kitchen'],
  ])('sends %s as "%s"', async (scene, sent) => {
    const { host, asked } = createHost({ result: { areas: [] } });
    expect(await createSceneAnalysis(host)({ expectedUserId: USER, scene })).toEqual({ areas: [] });
    expect(asked).toMatchObject([{ scene: sent }]);
  });

  it('returns errors as an object, also after an account change', async () => {
    // providerAttempted is added to the error to check that it survives the conversion to an
    // object.
    const failure = Object.assign(serverFailure(502, 'provider_failed'), { providerAttempted: false });
    const analyze = createSceneAnalysis(createHost(failure).host);
    const error = { code: 'provider_failed', providerAttempted: false };
    expect(await analyze({ expectedUserId: USER })).toMatchObject({ __geminiAnalysisError: true, error });
    // The same handler now gets a different expected user. It must resolve to an error object here
    // as well, and not reject.
    expect(await analyze({ expectedUserId: 'user-2' })).toMatchObject({ error: { code: 'paid_ai_account_changed' } });
  });
});

it('marks every element as having no mask when the server sent none', async () => {
  const segment = createSegmentation(createHost({ result: {} }).host);
  // The second element has no id and gets one from its position, which is 1. Its keyword comes
  // from the category, since it has no surface.
  const elements = [{ id: 'a', surface: 'White painted brick wall' }, { category: 'Sofa-Bed' }];
  expect(await segment({ expectedUserId: USER, imageDataUrl: '', elements, imgW: 1, imgH: 1 })).toMatchObject([
    { id: 'a', sam_prompt: 'wall', isMaskAvailable: false, error: false },
    { id: 'analysis_element_1', sam_prompt: 'sofa', maskUrl: null },
  ]);
});

// "Exterior Wall" must become "facade", although "wall" alone is a keyword as well. Text without a
// known keyword gives null.
it.each([
  ['ceiling_panel', 'ceiling'],
  ['Exterior Wall', 'facade'],
  ['glass', 'window'],
  ['blue carpet', null],
  ['소파', null],
])('converts %s to %s', (text, word) => {
  expect(normalizeSamPrompt(text)).toBe(word);
});
