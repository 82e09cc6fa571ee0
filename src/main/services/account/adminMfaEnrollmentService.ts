/**
 * Enrolls an administrator's second factor: a time-based code of an authenticator app. After every wait, the service
 * checks that the same user is still signed in. Unfinished enrollments are removed before a new one starts.
 */
import { z } from 'zod';
import { isUuid, uuid } from '../../../shared/records/shapes.ts';
import type { AccountScope, AuthSession } from '../../supabase/auth/authSessionProvider.ts';

/**
 * A call can report a failure in error without throwing, and data is unknown unless a type is
 * given. Callers have to look at error and check the shape of data.
 */
interface Answer<Data = unknown> {
  data: Data;
  error: unknown;
}

export interface AdminMfaDependencies {
  repository: {
    listMfaFactors(): Promise<Answer>;
    enrollTotpMfa(friendlyName: string): Promise<Answer>;
    challengeAndVerifyMfa(factorId: string, code: string): Promise<Answer>;
    unenrollMfaFactor(factorId: string): Promise<Answer>;
    getSession(): Promise<Answer<{ session: AuthSession | null }>>;
    getMfaAssuranceLevel(): Promise<Answer>;
  };
  getCurrentSession(): AuthSession | null;
  saveSession(session: AuthSession): void;
  captureAccountScope(): AccountScope;
  isAccountScopeCurrent(scope: AccountScope): boolean;
}

export type AdminMfaErrorCode =
  | 'mfa_session_changed'
  | 'mfa_unavailable'
  | 'mfa_factor_configuration_conflict'
  | 'mfa_cleanup_failed'
  | 'mfa_enrollment_failed'
  | 'mfa_enrollment_missing'
  | 'mfa_code_invalid'
  | 'mfa_verification_incomplete'
  | 'mfa_operation_in_progress';

type Failure = { ok: false; error: AdminMfaErrorCode };
type Configured = { ok: true; configured: true };
type Result<Success> = Promise<Readonly<Success | Failure>>;

const FRIENDLY_NAME = 'Tarvexbrd Admin';
const TOTP_CODE_PATTERN = /^[0-9]{6}$/;
const TOTP_QR_PREFIX = 'data:image/svg+xml;utf-8,';
const MAX_QR_LENGTH = 100_000;
const CONFIGURED: Configured = { ok: true, configured: true };

/**
 * One entry with an unknown type or status fails the whole list, so a factor that this code can't
 * classify is never silently skipped.
 */
const factorList = z.object({
  all: z.array(
    z.object({
      id: uuid,
      factor_type: z.enum(['totp', 'phone', 'webauthn']),
      status: z.enum(['verified', 'unverified']),
    }),
  ),
});
/**
 * The QR code must be an inline SVG image, not an address to load, and at most 100,000 characters
 * long with its prefix. The secret must be 16 to 128 characters of the Base32 alphabet, in upper
 * case and without padding.
 */
const enrollment = z.object({
  id: uuid,
  type: z.literal('totp'),
  totp: z.object({
    qr_code: z.string().startsWith(TOTP_QR_PREFIX).max(MAX_QR_LENGTH),
    secret: z.string().regex(/^[A-Z2-7]{16,128}$/),
  }),
});
const secondLevel = z.object({ currentLevel: z.literal('aal2') });

type Factor = z.output<typeof factorList>['all'][number];

/** Thrown to end an operation with an error code. */
class Refusal extends Error {
  readonly code: AdminMfaErrorCode;
  constructor(code: AdminMfaErrorCode) {
    super(code);
    this.code = code;
  }
}

/**
 * Creates a service with its own pending enrollment and its own busy flag. Both live in this
 * closure, so the limit of one operation at a time holds per instance, and callers must share one
 * instance for it to work.
 */
export function createAdminMfaEnrollmentService(dependencies: AdminMfaDependencies) {
  if (!isComplete(dependencies)) throw new TypeError('admin_mfa_dependencies_invalid');
  // The four functions are called without their object, so they must not depend on this. The
  // repository's methods are still called on the repository.
  const { repository, getCurrentSession, saveSession, captureAccountScope, isAccountScopeCurrent } = dependencies;
  // The factor that begin enrolled and verify has yet to confirm. It is kept in memory only; after
  // a restart, the next begin finds the unfinished factor in the server's list and removes it.
  let pending: { factorId: string; userId: string } | null = null;
  let active = false;

  /**
   * Runs the operation with a check that it calls after every wait. The check returns the answer, or ends the
   * operation.
   */
  async function operate<Success>(
    userId: string,
    operation: (checked: <Value>(value: Promise<Value>) => Promise<Value>) => Promise<Success>,
  ): Result<Success> {
    // There is no wait between this test and the assignment below, so two calls can't both get
    // through.
    if (active) return failure('mfa_operation_in_progress');
    active = true;
    try {
      const scope = captureAccountScope();
      // The scope is captured once, but the session is read again at each call. A change of user,
      // or a scope that is no longer current, makes this false for the rest of the operation.
      const isActor = () =>
        isUuid(userId) &&
        getCurrentSession()?.user?.id === userId &&
        scope.userId === userId &&
        isAccountScopeCurrent(scope);
      if (!isActor()) return failure('mfa_session_changed');
      // The user is checked after the value has arrived and before the operation sees it. If the
      // value rejects, this check is skipped and the operation ends with mfa_unavailable.
      const result = await operation(async (value) => {
        const answer = await value;
        if (isActor()) return answer;
        pending = null;
        throw new Refusal('mfa_session_changed');
      });
      return Object.freeze(result);
    } catch (error) {
      return failure(error instanceof Refusal ? error.code : 'mfa_unavailable');
    } finally {
      active = false;
    }
  }

  // Returns null if the list can't be read or has the wrong shape. An empty array means that the
  // account has no factors, so callers must keep the two apart.
  async function readFactors(): Promise<Factor[] | null> {
    const { data, error } = await repository.listMfaFactors();
    const list = factorList.safeParse(data);
    return !error && list.success ? list.data.all : null;
  }

  // Counts as removed only if the server returns the same id; an answer without an error but with
  // no id is a failure.
  async function removeFactor(id: string): Promise<boolean> {
    const { data, error } = await repository.unenrollMfaFactor(id);
    return !error && (data as { id?: unknown } | null)?.id === id;
  }

  return Object.freeze({
    // Configured means one verified factor and nothing else. With a verified and an unfinished
    // factor the length is 2, so the answer is false until begin has cleaned up.
    status: (userId: string) =>
      operate(userId, async (checked) => {
        const factors = requireOneVerifiedAtMost(await checked(readFactors()));
        return { ok: true, configured: factors.length === 1 && isVerified(factors[0]) } as const;
      }),

    begin: (userId: string) =>
      operate(userId, async (checked) => {
        const factors = requireOneVerifiedAtMost(await checked(readFactors()));
        for (const { id } of factors.filter((factor) => !isVerified(factor))) {
          if (!(await checked(removeFactor(id)))) throw new Refusal('mfa_cleanup_failed');
        }
        // The cleanup has removed the unfinished factors, so an earlier pending id would now point
        // to nothing.
        pending = null;
        if (factors.some(isVerified)) return CONFIGURED;

        const { data, error } = await checked(repository.enrollTotpMfa(FRIENDLY_NAME));
        const enrolled = enrollment.safeParse(data);
        if (error || !enrolled.success) {
          // The answer was refused as a whole but may still name a factor that the server created.
          // Its id is read without the schema, so that a bad QR code or secret doesn't leave the
          // factor behind.
          const id = (data as { id?: unknown } | null)?.id;
          // Ignore the error: the next enrollment removes a factor that is still there.
          if (isUuid(id)) await removeFactor(id).catch(() => false);
          throw new Refusal('mfa_enrollment_failed');
        }
        const { id: factorId, totp } = enrolled.data;
        pending = { factorId, userId };
        return { ok: true, configured: false, setup: { qrCode: totp.qr_code, secret: totp.secret } } as const;
      }),

    verify: (userId: string, code: string) =>
      operate(userId, async (checked) => {
        const factorId = pending?.userId === userId ? pending.factorId : null;
        if (!factorId) throw new Refusal('mfa_enrollment_missing');
        if (typeof code !== 'string' || !TOTP_CODE_PATTERN.test(code)) throw new Refusal('mfa_code_invalid');
        const { error } = await checked(repository.challengeAndVerifyMfa(factorId, code));
        // The pending enrollment stays, so the user can try another code for the same factor.
        if (error) throw new Refusal('mfa_code_invalid');
        // These are read only after the challenge, because it is what changes the session's level
        // and the factor's status. One check of the user covers all three answers.
        const [held, level, factors] = await checked(
          Promise.all([repository.getSession(), repository.getMfaAssuranceLevel(), readFactors()]),
        );
        // Cleared before the answers are judged. If one of the conditions below fails, the user
        // has to begin again and can't repeat verify.
        pending = null;
        const session = held.error ? null : held.data.session;
        const isRaised = !level.error && secondLevel.safeParse(level.data).success;
        // The enrolled factor must be verified and the only one. A second factor that appeared in
        // the meantime fails this, even if it is unverified.
        const isOnlyFactor = factors?.length === 1 && isVerified(factors[0]) && factors[0]?.id === factorId;
        if (session?.user.id !== userId || !isRaised || !isOnlyFactor) {
          throw new Refusal('mfa_verification_incomplete');
        }
        saveSession(session);
        return CONFIGURED;
      }),

    // Canceling with nothing pending succeeds, so it can be repeated. A factor that is already
    // verified or gone is left alone and only forgotten here. If the removal fails, the pending
    // enrollment is kept for another attempt.
    cancel: (userId: string) =>
      operate(userId, async (checked) => {
        if (!pending) return { ok: true, canceled: true } as const;
        if (pending.userId !== userId) throw new Refusal('mfa_session_changed');
        const { factorId } = pending;
        const factors = await checked(readFactors());
        if (!factors) throw new Refusal('mfa_unavailable');
        const isUnfinished = factors.some((factor) => factor.id === factorId && !isVerified(factor));
        if (isUnfinished && !(await checked(removeFactor(factorId)))) throw new Refusal('mfa_cleanup_failed');
        pending = null;
        return { ok: true, canceled: true } as const;
      }),

    // Forgets the enrollment locally without asking the server, so the unfinished factor stays
    // there until a later begin removes it.
    clearPending(): void {
      pending = null;
    },
  });
}

/**
 * Only verified factors can conflict: an unverified telephone beside one verified authenticator
 * passes, while a verified telephone is refused even if it is alone.
 */
function requireOneVerifiedAtMost(factors: Factor[] | null): Factor[] {
  if (!factors) throw new Refusal('mfa_unavailable');
  const verified = factors.filter(isVerified);
  const isConflict = verified.length > 1 || verified.some((factor) => factor.factor_type !== 'totp');
  if (isConflict) throw new Refusal('mfa_factor_configuration_conflict');
  return factors;
}

function isVerified(factor: Factor | undefined): boolean {
  return factor?.status === 'verified';
}

function failure(error: AdminMfaErrorCode): Readonly<Failure> {
  return Object.freeze({ ok: false, error });
}

/**
 * Tests each operation when the service is created, so a missing one fails there and not halfway
 * through an enrollment. Null dependencies count as having no operations.
 */
function isComplete(dependencies: AdminMfaDependencies | null | undefined): boolean {
  const { repository, ...own } = dependencies ?? ({} as Partial<AdminMfaDependencies>);
  const wanted = [
    own.getCurrentSession,
    own.saveSession,
    own.captureAccountScope,
    own.isAccountScopeCurrent,
    repository?.listMfaFactors,
    repository?.enrollTotpMfa,
    repository?.challengeAndVerifyMfa,
    repository?.unenrollMfaFactor,
    repository?.getSession,
    repository?.getMfaAssuranceLevel,
  ];
  return wanted.every((operation) => typeof operation === 'function');
}
