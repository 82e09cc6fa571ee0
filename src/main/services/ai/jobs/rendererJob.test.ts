/*
 * Table test for jobRowToRendererJob: each case adds a few columns to one completed 3D row and
 * compares the format, the address field and the MIME type that come out.
 */
import { expect, it } from 'vitest';
import { jobRowToRendererJob } from './rendererJob.ts';

/**
 * Upper-case extension with a query after it: the first case yields "fbx" only if letter case and
 * the query are ignored.
 */
const SOFA = 'https://models.example/sofa.FBX?token=1';

it.each([
  ['the end of its address', { model_url: SOFA }, 'fbx', { fbxUrl: SOFA, mimeType: 'application/octet-stream' }],
  ['the server', { model_url: SOFA, model_format: 'GLB' }, 'glb', { glbUrl: SOFA, mimeType: 'model/gltf-binary' }],
  ['its address, with the MIME type of the row', { model_url: SOFA, result_mime: 'a/b' }, 'fbx', { mimeType: 'a/b' }],
  ['nothing', {}, 'glb', { modelUrl: null, mimeType: 'model/gltf-binary' }],
])('reads the format of a 3D model from %s', (_, row, modelFormat, expected) => {
  const job = jobRowToRendererJob({ id: 'job', type: 'threed', user_id: 'u', status: 'completed', ...row });
  expect(job).toMatchObject({ modelFormat, ...expected });
});
