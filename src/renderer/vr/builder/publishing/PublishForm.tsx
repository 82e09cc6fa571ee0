import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { TeamOrganization } from '../../../../shared/channels/teamOrganization.ts';
import type { VrPublishedPage } from '../../../../shared/channels/vrBuilder.ts';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import type { TourId } from '../../../../shared/ids.ts';
import { MAX_TOUR_TITLE_LENGTH } from '../../../../shared/limits.ts';
import type { VrProject } from '../../../../shared/vr/model.ts';
import {
  calculatePublishExpiresAt,
  isActivePublishRow,
  monthsToKeepPage,
  VR_PUBLISH_ALLOWED_MONTHS,
} from '../../../../shared/vr/publishing/vrPublishLifecyclePolicy.ts';
import {
  normalizeSlug,
  VR_PUBLISH_SLUG_MAX_LENGTH,
  VR_PUBLISH_SLUG_MIN_LENGTH,
  validateSlug,
} from '../../../../shared/vr/publishing/vrPublishSlugPolicy.ts';
import { VR_VIEWER_TITLE_MAX_LENGTH } from '../../../../shared/vr/vrProjectSchema.ts';
import { invokeMain } from '../../../bridge/index.ts';
import { addToast, Button, Form, Radio, SegmentedControl, Select, TextButton, TextField } from '../../../ui/index.ts';
import { deadlineOf } from '../../../ui/timeAgo.ts';
import { countHiddenHotspots } from '../../viewer/viewerTour.ts';
import { failureText } from '../tour/failureText.ts';
import { requireAllFiles } from '../tour/importFiles.ts';
import { openTour } from '../tour/openTour.ts';
import { changeShownTitle } from '../tour/tourEdits.ts';
import { tourSession } from '../tour/tourSession.ts';
import styles from './Publishing.module.css';
import { startPublication, unfinishedRequestOf } from './publication.ts';
import { publishAnswerOf } from './publishCalls.ts';

export interface PublishFormProps {
  project: VrProject;
  /** The pages of the owner of the tour (the user or a team). */
  pages: readonly VrPublishedPage[];
  publicOrigin: string;
  /** The teams of the user. */
  teams: readonly Pick<TeamOrganization, 'organizationId' | 'name'>[];
  onManage: () => void;
}

const NEW_ADDRESS = '';
/** Stands for the pages of the user among the ids of teams. */
const OWN_PAGES = 'own';
const CHECK_DELAY_MS = 400;

export function PublishForm(props: PublishFormProps) {
  const { project, teams } = props;
  const { t } = useTranslation('vrPublishing');
  const ownerId = project.teamSource?.organizationId ?? OWN_PAGES;
  const [destination, setDestination] = useState(ownerId);
  const places = [
    { value: OWN_PAGES, label: t('ownPages') },
    ...teams.map((team) => ({ value: team.organizationId, label: t('teamPages', { name: team.name }) })),
  ];
  return (
    <>
      {teams.length > 0 && (
        <Select
          mb={16}
          label={t('destination')}
          allowDeselect={false}
          // The tour of a team can only be published there.
          disabled={ownerId !== OWN_PAGES}
          data={places}
          value={destination}
          onChange={(value) => value && setDestination(value)}
        />
      )}
      {destination === ownerId ? <PageForm {...props} /> : <TeamCopyForm project={project} teamId={destination} />}
    </>
  );
}

/** Pages of a team show tours of that team, so that colleagues can edit them. */
function TeamCopyForm({ project, teamId }: { project: VrProject; teamId: string }) {
  const { t } = useTranslation('vrPublishing');
  const [isBusy, setBusy] = useState(false);
  const copy = async () => {
    setBusy(true);
    try {
      requireAllFiles();
      // The copy replaces the open tour, so this dialog closes.
      await openTour(await tourSession.saveAsCopy(project.title ?? '', teamId));
      addToast({ type: 'success', title: t('copiedToTeam') });
    } catch (error) {
      addToast({ type: 'error', title: t('teamCopyFailed'), message: failureText(messageOf(error)) });
      setBusy(false);
    }
  };
  return (
    <Form onSubmit={() => void copy()}>
      <p className={styles.hint}>{t('copyHint')}</p>
      <div className={styles.foot}>
        <Button type="submit" variant="primary" busy={isBusy}>
          {t('copyToTeam')}
        </Button>
      </div>
    </Form>
  );
}

function PageForm({ project, pages, publicOrigin, onManage }: PublishFormProps) {
  const { t, i18n } = useTranslation('vrPublishing');
  const own = pages.filter((page) => page.projectId === project.id && isActivePublishRow(page));
  const { viewerTitle } = project.settings.viewer;
  // Visitors see the display title instead of the name of the tour, if it has one.
  const shownTitle = viewerTitle || (project.title ?? '');
  const [title, setTitle] = useState(shownTitle);
  const [earlier] = useState(() => unfinishedRequestOf(project.id));
  /** The slug of the page that will be updated, or `NEW_ADDRESS`. */
  const [target, setTarget] = useState(() => {
    const page = earlier ? own.find(({ slug }) => slug === earlier.slug) : own[0];
    return page?.slug ?? NEW_ADDRESS;
  });
  /** The address of tours whose names have no usable characters, as Korean names. */
  const [neutralSlug] = useState(() => `tour-${crypto.randomUUID().slice(0, 6)}`);
  const [slug, setSlug] = useState(() => earlier?.slug ?? slugFrom(shownTitle) ?? neutralSlug);
  const [chosenMonths, setMonths] = useState<number | null>(null);
  const [hasTyped, setTyped] = useState(earlier?.mode === 'new');
  const isNew = target === NEW_ADDRESS;
  const updated = own.find((page) => page.slug === target);
  const usualMonths = updated ? monthsToKeepPage(updated.expiresAt) : VR_PUBLISH_ALLOWED_MONTHS[0];
  // Only for the page of the earlier request: another page would otherwise go offline too early.
  const isEarlierPage = isNew ? earlier?.mode === 'new' : earlier?.slug === target;
  const months = chosenMonths ?? (earlier && isEarlierPage ? earlier.months : usualMonths);
  const slugProblem = useSlugProblem(project.id, isNew ? slug : null);
  // The server accepts the address of another page of this tour, and would replace that page.
  const problem = isNew && own.some((page) => page.slug === slug) ? 'slug_taken' : slugProblem;
  const isProposalTaken = !hasTyped && problem !== null;
  useEffect(() => {
    if (isProposalTaken) setSlug(nextSlug(slug));
  }, [isProposalTaken, slug]);
  const expiresAt = calculatePublishExpiresAt(Date.now(), months);
  const date = deadlineOf(expiresAt, i18n.language);
  const hiddenHotspots = countHiddenHotspots(project);

  const publish = () => {
    setTyped(true);
    if (isNew && (problem || !validateSlug(slug).ok)) return;
    const name = title.trim();
    if (name && name !== shownTitle) tourSession.edit(changeShownTitle(name));
    void startPublication({
      projectId: project.id,
      months,
      slug: isNew ? slug : target,
      mode: isNew ? 'new' : 'republish',
      isPaused: updated?.paused === true,
    });
  };

  return (
    <Form onSubmit={publish}>
      <TextField
        label={t('tourName')}
        hint={t('tourNameHint')}
        maxLength={viewerTitle ? VR_VIEWER_TITLE_MAX_LENGTH : MAX_TOUR_TITLE_LENGTH}
        value={title}
        onChange={(value) => {
          setTitle(value);
          if (!hasTyped) setSlug(slugFrom(value) ?? neutralSlug);
        }}
      />
      {own.length > 0 && (
        <Radio.Group label={t('address')} value={target} onChange={setTarget}>
          {own.map((page) => (
            <Radio key={page.id} mt={8} value={page.slug} label={addressOf(publicOrigin, page.slug)} />
          ))}
          <Radio mt={8} value={NEW_ADDRESS} label={t('newAddress')} />
        </Radio.Group>
      )}
      {isNew && (
        <TextField
          label={t('slug')}
          value={slug}
          onChange={(value) => {
            setTyped(true);
            setSlug(value);
          }}
          maxLength={VR_PUBLISH_SLUG_MAX_LENGTH}
          spellCheck={false}
          autoComplete="off"
          hint={validateSlug(slug).ok ? addressOf(publicOrigin, slug) : t('slugHint')}
          error={hasTyped && problem ? t(`slugs.${problem}`) : null}
        />
      )}
      <div className={styles.period}>
        <span id="publish-period">{t('period')}</span>
        <SegmentedControl
          fullWidth
          aria-labelledby="publish-period"
          data={VR_PUBLISH_ALLOWED_MONTHS.map((count) => ({ value: String(count), label: t('months', { count }) }))}
          value={String(months)}
          onChange={(value) => setMonths(Number(value))}
        />
        <p className={styles.hint}>{t('until', { date })}</p>
      </div>
      {hiddenHotspots > 0 && <p className={styles.hint}>{t('hiddenHotspots', { count: hiddenHotspots })}</p>}
      <div className={styles.foot}>
        <TextButton onClick={onManage}>{t('manage')}</TextButton>
        <Button type="submit" variant="primary">
          {t(isNew ? 'start' : 'startUpdate')}
        </Button>
      </div>
    </Form>
  );
}

const PROBLEMS = [
  'slug_required',
  'slug_lowercase_required',
  'slug_reserved',
  'slug_too_short',
  'slug_too_long',
  'slug_invalid_characters',
  'slug_invalid_hyphen_position',
  'slug_consecutive_hyphen',
  'slug_taken',
  'project_mismatch',
  'publish_gc_deleted',
  'publish_inactive',
  'publish_expired',
] as const;
type SlugProblem = (typeof PROBLEMS)[number] | null;

/**
 * Returns what is wrong with the slug. The format is checked immediately, and after a short delay the server is asked
 * whether the slug is taken.
 */
function useSlugProblem(tourId: TourId, slug: string | null): SlugProblem {
  const [taken, setTaken] = useState<{ slug: string; code: SlugProblem } | null>(null);
  const code = slug === null ? null : validateSlug(slug).code;
  useEffect(() => {
    if (slug === null || code) return;
    let isWanted = true;
    const timer = setTimeout(async () => {
      // If the request fails, the server checks the slug again when the tour is published.
      const answer = await invokeMain('vr-builder:publish-v2-slug', { projectId: tourId, slug }).then(
        publishAnswerOf,
        () => null,
      );
      const known = PROBLEMS.find((problem) => problem === answer?.code) ?? null;
      if (isWanted) setTaken({ slug, code: known });
    }, CHECK_DELAY_MS);
    return () => {
      isWanted = false;
      clearTimeout(timer);
    };
  }, [tourId, slug, code]);
  return code ?? (taken?.slug === slug ? taken.code : null);
}

function slugFrom(title: string): string | null {
  // "Café" becomes "cafe" instead of "caf".
  const plain = title.normalize('NFD').replace(/\p{M}/gu, '');
  const slug = normalizeSlug(plain).slice(0, VR_PUBLISH_SLUG_MAX_LENGTH).replace(/-$/, '');
  // Only "102" is left of "한강 아파트 102동", and only "copy-2" of "거실 (copy 2)". All customers share the addresses.
  if (!/[a-z]/.test(slug.replace(/\bcopy(-of)?\b/g, ''))) return null;
  return slug.length >= VR_PUBLISH_SLUG_MIN_LENGTH && validateSlug(slug).ok ? slug : null;
}

/** "loft" becomes "loft-2", and "loft-2" becomes "loft-3". */
function nextSlug(slug: string): string {
  const [, name = slug, number = '1'] = /^(.+)-(\d{1,3})$/.exec(slug) ?? [];
  const ending = `-${Number(number) + 1}`;
  return name.slice(0, VR_PUBLISH_SLUG_MAX_LENGTH - ending.length).replace(/-$/, '') + ending;
}

function addressOf(origin: string, slug: string): string {
  return `${origin.replace(/^https?:\/\//, '')}/${slug}`;
}
