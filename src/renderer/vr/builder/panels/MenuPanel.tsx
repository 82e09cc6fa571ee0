import { Plus, Trash2 } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { VrProjectMenu } from '../../../../shared/vr/model.ts';
import { Button, IconButton, ignoreDoubleClick, TextField } from '../../../ui/index.ts';
import { webLinkOf } from '../../viewer/viewerTour.ts';
import { Section, SwitchField } from '../fields.tsx';
import { useWorkspace } from '../workspaceContext.ts';
import styles from './SettingsPanel.module.css';
import { useAddedField } from './useAddedField.ts';

const SWITCHES = ['enabled', 'showTypeSelector', 'showSceneMenu'] as const;
const textOf = (value: unknown) => (typeof value === 'string' ? value : '');

export function MenuPanel() {
  const { t } = useTranslation('vrBuilder');
  const { project, edit } = useWorkspace();
  const { menu } = project;
  const [nameRef, focusNextName] = useAddedField();
  const patch = (change: Partial<VrProjectMenu>, name = '') =>
    edit((current) => ({ ...current, menu: { ...current.menu, ...change } }), name);
  const patchLink = (place: number, change: { label?: string; url?: string }) =>
    patch({ links: menu.links.with(place, { ...menu.links[place], ...change }) }, `link ${place}`);
  return (
    <>
      <Section>
        {SWITCHES.map((name) => (
          <SwitchField
            key={name}
            label={t(`menu.${name}`)}
            value={menu[name]}
            onChange={(value) => patch({ [name]: value })}
          />
        ))}
      </Section>
      <Section title={t('menu.links')}>
        {menu.links.map((link, place) => {
          const url = textOf(link.url);
          return (
            // biome-ignore lint/suspicious/noArrayIndexKey: links have no id
            <div key={place} className={styles.row}>
              <div>
                <TextField
                  ref={nameRef}
                  aria-label={t('menu.linkLabel')}
                  placeholder={t('menu.linkLabel')}
                  value={textOf(link.label)}
                  onChange={(label) => patchLink(place, { label })}
                />
                <TextField
                  type="url"
                  aria-label={t('menu.linkUrl')}
                  placeholder="https://"
                  error={url && !webLinkOf(link) ? t('menu.linkInvalid') : null}
                  value={url}
                  onChange={(value) => patchLink(place, { url: value })}
                />
              </div>
              <IconButton
                icon={Trash2}
                size="sm"
                label={t('menu.removeLink')}
                onClick={ignoreDoubleClick(() => patch({ links: menu.links.toSpliced(place, 1) }))}
              />
            </div>
          );
        })}
        <Button
          size="sm"
          icon={Plus}
          onClick={() => {
            focusNextName();
            patch({ links: [...menu.links, { label: '', url: '' }] });
          }}
        >
          {t('menu.addLink')}
        </Button>
      </Section>
    </>
  );
}
