/**
 * Handles "texture:submit", which makes a material from a part of an image, and "seamless-texture:submit", which makes
 * a seamless one from a whole image. The server first recognizes the material; then the job is submitted.
 */

import type { AiRoute } from '../../../../shared/ai/aiJobTable.ts';
import {
  normalizeTextureFeatureVariant,
  TEXTURE_FEATURE_VARIANTS,
  type TextureFeatureVariant,
} from '../../../../shared/ai/textureVariants.ts';
import type { RefusedSubmit, TextureAnswer, TextureRequest } from '../../../../shared/channels/ai.ts';
import { codedError, codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import { filledTextsOf, type LooseRecord, recordOf, textOf } from '../../../../shared/records/looseValues.ts';
import type { Picture } from '../images/pictures.ts';
import { prepareSeamlessRegion, type SeamlessRegionResult } from '../images/seamlessRegion/seamlessRegion.ts';
import { prepareServerAsset, unpreparedCodeOf } from '../images/serverReadableAssets.ts';
import { textureJobs } from '../jobs/watching/textureJobs.ts';
import { factsOf, failedSubmit, type JobPayload, submitJob } from './jobSubmit.ts';
import { type RequestAccount, withAccountOf } from './requestAccount.ts';
import type { SubmitHost } from './submitHost.ts';
import { hasValidScope, TEAM_SCOPE_REFUSAL, teamFieldsOf } from './teamRequest.ts';
import { adoptTeamTexture, hasValidDraft } from './teamTextures.ts';
import { type ContextRule, readTexturePictures, type SentPicture, type TexturePictures } from './texturePictures.ts';

/**
 * Takes a texture request from its images to a submitted job, for two channels that share one
 * handler and differ in a `TextureTool` description. Images, server, scope and draft are checked
 * first, and a team job that already exists is adopted. Then the source asset is prepared, the
 * image is reduced if the tool asks for it, the material is analyzed, the crop is saved and the
 * job is submitted with what these steps returned. A failed analysis therefore leaves no saved
 * crop behind. The user may switch accounts during a wait, so `account.assertCurrent()` is
 * repeated between the steps.
 */
interface TexturePayload extends JobPayload {
  sourceAssetId: string;
  selectedCropAssetId: string;
  selectedCropMetadata: LooseRecord;
  [field: string]: unknown;
}

/**
 * Holds what differs between the two channels, so that `createSubmit` needs no second copy of the
 * steps. The `failure` texts and `cropFailure` are fallbacks, used when an error brings no code or
 * message of its own.
 */
interface TextureTool {
  name: string;
  product: string;
  variant: TextureFeatureVariant;
  context: ContextRule;
  analysis: { feature: string; sourceRole: string; failure: string };
  cropFailure: { error: string; message: string };
  failure: string;
  route: AiRoute;
  /** The server's name for the tool in team jobs. */
  teamFeature: 'texture_extract' | 'seamless_texture';
  /** Refuses requests that belong to another channel. */
  refuse?(request: TextureRequest): RefusedSubmit | null;
  /** First reduce the image to the area of the material. If that fails, the whole image is used. */
  prepares?: true;
}

/**
 * Stands in for a tool that doesn't prepare its image. Its reason never reaches the payload,
 * because `regionPrep` is only added for tools with `prepares`.
 */
const NOT_PREPARED: SeamlessRegionResult = { applied: false, reason: 'region_prep_skipped', region: null };

export function createTextureSubmit(host: SubmitHost) {
  return createSubmit(host, {
    name: 'texture:submit',
    product: 'Get Texture',
    variant: TEXTURE_FEATURE_VARIANTS.get_texture,
    context: 'required',
    analysis: {
      feature: 'get_texture_material_analysis',
      sourceRole: 'analysis_crop',
      failure: 'texture_material_analysis_failed',
    },
    cropFailure: {
      error: 'selected_crop_asset_not_server_readable',
      message: 'Get Texture needs a server-readable selected crop.',
    },
    failure: 'texture_submit_failed',
    route: 'texture',
    teamFeature: 'texture_extract',
    // The first filled field of the three decides. A request with only `historyType:
    // 'SEAMLESS_TEXTURE'` is refused here, before its images are decoded.
    refuse({ featureVariant, textureFeatureVariant, historyType }) {
      const named = featureVariant || textureFeatureVariant || historyType;
      if (normalizeTextureFeatureVariant(named) === TEXTURE_FEATURE_VARIANTS.get_texture) return null;
      const message = 'Use Seamless Texture submit for Seamless Texture jobs.';
      return { success: false, error: 'unsupported_texture_feature_variant', message, notAccepted: true };
    },
  });
}

/**
 * This channel has no `refuse`, and it fixes the variant itself. A context image makes the request
 * fail, as the analysis already sees the full image.
 */
export function createSeamlessTextureSubmit(host: SubmitHost) {
  return createSubmit(host, {
    name: 'seamless-texture:submit',
    product: 'Seamless Texture',
    variant: TEXTURE_FEATURE_VARIANTS.seamless_texture,
    context: 'forbidden',
    analysis: {
      feature: 'seamless_texture_material_analysis',
      sourceRole: 'full_image',
      failure: 'seamless_texture_material_analysis_failed',
    },
    cropFailure: {
      error: 'seamless_texture_source_asset_not_server_readable',
      message: 'Seamless Texture needs a server-readable source image.',
    },
    failure: 'seamless_texture_submit_failed',
    route: 'seamless-texture',
    teamFeature: 'seamless_texture',
    prepares: true,
  });
}

/**
 * Builds the handler for one tool. Expected obstacles, such as a missing server or a failed
 * analysis, come back as refusals with `success: false`; wrong images and a changed account are
 * thrown out of the steps to `withAccountOf`.
 */
function createSubmit(host: SubmitHost, tool: TextureTool) {
  const { session, server, assets } = host;

  return (request: TextureRequest): Promise<TextureAnswer> =>
    withAccountOf(request, session, async (account): Promise<TextureAnswer> => {
      const refusal = tool.refuse?.(request);
      if (refusal) return refusal;
      const pictures = await readTexturePictures(request, tool.context);
      // Decoding takes time, so the account is checked again before anything is done in its name.
      account.assertCurrent();
      if (!server.isConfigured()) {
        const message = 'Kestrow paid AI server URL is not configured.';
        return { ...refused('paid_ai_server_not_configured', message), feature: tool.analysis.feature };
      }
      // A team request needs both a valid scope and a valid draft. Either failure gives the same
      // scope refusal, so the error code doesn't tell which one it was.
      const isAllowed = hasValidScope(request, account.userId) && hasValidDraft(request, tool.teamFeature);
      if (!isAllowed) return { ...TEAM_SCOPE_REFUSAL, serverBacked: true };
      // Check this first: the images of a repeated request need not be uploaded again.
      const accepted = await adoptTeamTexture(request, { name: tool.name, feature: tool.teamFeature, account, host });
      if (accepted) return accepted;
      const { sourceAssetId: assetId, sourceMime: mime, teamScope } = request;
      // Stays undefined for a personal request. For a team, it names the board and the error code
      // for a source that the team lacks.
      const team = teamScope && { boardId: teamScope.boardId, missingAsset: 'team_texture_source_required' };
      const log = `[${tool.name}] source asset`;
      const sourceAssetId = await prepareServerAsset(assets, account, { assetId, mime, team, log });
      if (!sourceAssetId) return refused('missing_source_asset', `${tool.product} needs a source asset.`);

      const prepared = tool.prepares ? await prepareRegion(request, pictures, account) : NOT_PREPARED;
      // From here on, use `sent` and not `pictures`. Analysis and saved crop must come from the
      // same choice, or the job would get a material that was recognized in a different area than
      // the one it is made from.
      const sent = prepared.applied ? withPicture(prepared.picture) : pictures;
      let analyzed: LooseRecord;
      try {
        analyzed = await analyze(request, sent, account);
      } catch (error) {
        // Comes before the refusal: if the account has changed, that must be reported, and not an
        // analysis failure that may only be its result.
        account.assertCurrent();
        console.error(`[${tool.name}] material analysis failed before server submit:`, factsOf(error));
        // The error's own code is preferred to the tool's. A server failure with the code `busy`
        // is thus answered as `busy`, and `texture_material_analysis_failed` appears only if there
        // is no code.
        return refused(
          unpreparedCodeOf(error, codeOf(error) ?? tool.analysis.failure),
          messageOf(error) || `${tool.product} material analysis failed.`,
        );
      }
      let selectedCropAssetId: string;
      try {
        // Saves the reduced image if there is one, otherwise the selected crop. This waits for the
        // analysis so that nothing is stored for a material that can't be recognized.
        selectedCropAssetId = await save(sent.selected, account, request);
      } catch (error) {
        account.assertCurrent();
        console.error(`[${tool.name}] picture materialize failed:`, factsOf(error));
        const { error: code, message } = tool.cropFailure;
        return refused(unpreparedCodeOf(error, codeOf(error) ?? code), messageOf(error) || message);
      }

      const { materialAnalysis = null, analysisMetadata = null } = analyzed;
      // Later keys win, so the account's ids and the ids of the prepared assets replace anything
      // of the same name in the spreads above them. `selectedCropMetadata` still describes the
      // crop as the page stated it; if the image was reduced, the new size is in `regionPrep`.
      // Only a tool without `prepares` lets the request choose its `texturePipeline`.
      const payload: TexturePayload = {
        ...teamFieldsOf(request),
        ...filledTextsOf(request, 'jobId', 'tempTaskId', 'sourceNodeId', 'boardId', 'modelId'),
        ownerUserId: account.userId,
        expectedAccountScope: account.scope,
        sourceAssetId,
        selectedCropAssetId,
        materialAnalysis,
        materialAnalysisMetadata: analysisMetadata,
        selectedCropMetadata: {
          ...recordOf(request.selectedCropMetadata),
          ...(tool.prepares && { regionPrep: regionPrepOf(prepared) }),
        },
        analysisCropMetadata: request.analysisCropMetadata,
        analysisContextMetadata: request.analysisContextMetadata ?? null,
        dimensions: request.imageNaturalSize ?? request.sourceDimensions ?? null,
        jobType: tool.variant.id === 'seamless_texture' ? 'seamless_texture' : 'texture',
        featureVariant: tool.variant.id,
        historyType: tool.variant.historyType,
        texturePipeline: (!tool.prepares && textOf(request.texturePipeline)) || tool.variant.pipeline,
      };
      const submitted = await submitJob(
        { name: tool.name, kind: textureJobs, route: tool.route },
        payload,
        account,
        host,
      );
      // Only a failed submit gets the tool's fallback texts. An answer that came back without
      // success is returned unchanged below.
      if (submitted.kind === 'failed') {
        const error = messageOf(submitted.error) || tool.failure;
        return failedSubmit(submitted, { error, message: `${tool.product} failed.` });
      }
      if (!submitted.answer.success) return submitted.answer;
      // The crop's id is returned only when this submit was accepted. Other successful kinds still
      // get the analysis, but not the id of the crop that was just saved.
      return {
        ...submitted.answer,
        materialAnalysis,
        ...(submitted.kind === 'accepted' && { selectedCropAssetId }),
      };
    });

  // Gives `prepareSeamlessRegion` the image and a callback that asks the server where the material
  // is. A failed request need not stop the job: after a timeout the result has `applied: false`
  // with the reason, and the whole image is used.
  async function prepareRegion(
    request: TextureRequest,
    { selected, analysis }: TexturePictures,
    account: RequestAccount,
  ): Promise<SeamlessRegionResult> {
    const prepared = await prepareSeamlessRegion(selected.data, async () => {
      // The callback runs later than the call around it, so the account is checked right before
      // the image leaves.
      account.assertCurrent();
      const { sourceAssetId, sourceNodeId, teamScope } = request;
      const answer = recordOf(
        await server.prepareTextureRegion({
          feature: 'seamless_texture_region_prep',
          teamScope,
          sourceNodeId,
          sourceAssetId,
          inputAssetId: sourceAssetId,
          imageBase64: base64Of(selected),
          mime: selected.mime || analysis.mime,
          expectedAccountScope: account.scope,
        }),
      );
      // `ok` and `reason` are written after the spread, so fields of the same name inside the
      // region can't replace them. Only a `detected` of exactly true counts as found.
      return { ...recordOf(answer.region), ok: answer.detected === true, reason: answer.reason };
    });
    // This check must stay outside the callback. Errors in there can end as a skipped preparation,
    // and a changed account would then pass as an image without a clear area.
    account.assertCurrent();
    if (!prepared.applied) console.warn(`[${tool.name}] region_prep_skipped`, { reason: prepared.reason });
    return prepared;
  }

  // Returns the server's answer as it is; the handler takes `materialAnalysis` and
  // `analysisMetadata` from it and uses null for what is missing. The three context fields are
  // sent together or not at all.
  async function analyze(
    { sourceAssetId, sourceNodeId, teamScope }: TextureRequest,
    { analysis, context }: Pick<TexturePictures, 'analysis' | 'context'>,
    account: RequestAccount,
  ): Promise<LooseRecord> {
    const answer = await server.analyzeTextureMaterial({
      feature: tool.analysis.feature,
      sourceRole: tool.analysis.sourceRole,
      sourceAssetId,
      sourceNodeId,
      teamScope,
      imageBase64: analysis.base64,
      mime: analysis.mime,
      ...(context && {
        contextAssetId: sourceAssetId,
        contextImageBase64: context.base64,
        contextMime: context.mime,
      }),
      expectedAccountScope: account.scope,
    });
    account.assertCurrent();
    // An empty answer becomes an error, so the handler's catch refuses the job before the crop is
    // saved.
    if (!answer) throw codedError('invalid_server_response');
    return answer;
  }

  // Stores the image under the account that made the request and returns its asset id. The account
  // is checked before the write and again after it, so an id saved for the old account isn't put
  // into a job after a switch.
  async function save(
    { data, mime }: Picture,
    account: RequestAccount,
    { teamScope, draftReferenceMarker }: TextureRequest,
  ): Promise<string> {
    account.assertCurrent();
    // Only a team request carries the draft marker. `ownerScope` comes last in it, so the marker
    // names the organization even if the request's marker says otherwise.
    const { assetId } = await assets.saveAsset({
      ...(teamScope && { draftReferenceMarker: { ...draftReferenceMarker, ownerScope: 'organization' } }),
      sourceBytes: data,
      mimeType: mime,
      skipSingleFileLimit: true,
      expectedUserId: account.userId,
      expectedAccountScope: account.scope,
    });
    account.assertCurrent();
    return assetId;
  }
}

/** Uses the same image for the analysis and for the texture. */
function withPicture(selected: Picture): TexturePictures {
  // The reduced image already is the area to recognize, so there is no context, and `analyze`
  // sends no context fields.
  return {
    selected,
    analysis: { base64: base64Of(selected), mime: selected.mime } satisfies SentPicture,
    context: null,
  };
}

/** Summarizes how the material was found in the image. It is stored for support. */
function regionPrepOf({ applied, reason, region }: SeamlessRegionResult): LooseRecord {
  // Without a region, `warped` is false and the box and both sizes are null, so these keys exist
  // in every summary. `warpRejectedReason` appears only if there is one, and `reason` is null once
  // the reduction was applied.
  return {
    applied,
    reason: applied ? null : reason,
    warped: region?.warped === true,
    box: region?.box ?? null,
    outputWidth: region?.outputWidth ?? null,
    outputHeight: region?.outputHeight ?? null,
    ...(region?.warpRejectedReason && { warpRejectedReason: region.warpRejectedReason }),
  };
}

function base64Of({ data }: Picture): string {
  // The bytes may be a view into a larger buffer. Without the offset and length, the neighbouring
  // bytes would be encoded too.
  return Buffer.from(data.buffer, data.byteOffset, data.byteLength).toString('base64');
}

/**
 * Used only for stops before `submitJob` is called, which is why `notAccepted` can be true here:
 * no job was submitted by this request.
 */
function refused(error: string, message: string): RefusedSubmit {
  return { success: false, error, message, serverBacked: true, notAccepted: true };
}
