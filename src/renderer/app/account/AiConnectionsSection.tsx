import { Unplug } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { AiConnection, AiConnectionsAnswer } from '../../../shared/channels/aiConnections.ts';
import type { SessionUser } from '../../../shared/channels/auth.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import { invokeMain } from '../../bridge/index.ts';
import { useLoaded } from '../../platform/useLoaded.ts';
import { addToast, Button, confirm, ListState, Message } from '../../ui/index.ts';
import { timeAgo } from '../../ui/timeAgo.ts';
import { openAiConnectNotice } from './AiConnectNotice.tsx';
import styles from './account.module.css';
import { SettingsRow } from './SettingsRow.tsx';

/** Lists the AI programs that are connected to the account, each with a button to disconnect it. */
export function AiConnectionsSection({ user: { id: userId } }: { user: SessionUser }) {
  const { t, i18n } = useTranslation('account');
  const [connections, reload] = useLoaded(async () =>
    requireConnections(await invokeMain('ai-connections:list', { userId })),
  );
  const listed = connections.status === 'ready' ? connections.value : [];

  async function revoke(name: string): Promise<void> {
    const agreed = await confirm({
      title: t('connections.revokeTitle', { name }),
      message: t('connections.revokeMessage'),
      confirmLabel: t('connections.revoke'),
      danger: true,
    });
    if (!agreed) return;
    const answer = await invokeMain('ai-connections:revoke', { userId, name }).catch(() => null);
    addToast(
      answer?.success
        ? { type: 'success', message: t('connections.revoked', { name }) }
        : { type: 'error', message: t('connections.notRevoked') },
    );
    await reload();
  }

  const timesOf = ({ connectedAt, lastUsedAt }: AiConnection) => {
    const ago = (time: string) => timeAgo(Date.parse(time), i18n.language);
    return [
      connectedAt && t('connections.connected', { time: ago(connectedAt) }),
      lastUsedAt && t('connections.used', { time: ago(lastUsedAt) }),
    ]
      .filter(Boolean)
      .join(' · ');
  };

  return (
    <>
      <div className={styles.control}>
        <p className={styles.hint}>{t('connections.detail')}</p>
        <Button onClick={openAiConnectNotice}>{t('connections.how')}</Button>
      </div>
      <ListState
        status={connections.status}
        failure={t('connections.failed')}
        onRetry={() => void reload()}
        isEmpty={listed.length === 0}
        empty={<Message icon={Unplug} title={t('connections.empty')} />}
      >
        {listed.map((connection) => (
          <SettingsRow
            key={connection.name}
            label={connection.name}
            hint={timesOf(connection)}
            action={<Button onClick={() => void revoke(connection.name)}>{t('connections.revoke')}</Button>}
          />
        ))}
      </ListState>
    </>
  );
}

function requireConnections(answer: AiConnectionsAnswer): AiConnection[] {
  if (!answer.success) throw codedError(answer.error);
  return answer.connections;
}
