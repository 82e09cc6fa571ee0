/*
 * Renders samples of the UI kit's controls in titled sections on a single page, with fixed sample
 * data in place of real projects. The theme and language pickers in the header go through shared
 * modules, while the remaining state lives in the component and is gone once it unmounts. One text
 * value feeds three fields, in the page, the side panel and the dialog, so typing in one changes
 * the others. The side panel and the dialog are rendered beside the main element and opened by
 * buttons in the Floating section.
 */
import { Copy, Folder, Image, Layers, PanelRight, Pencil, Plus, Trash2, Type } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { languageSetting } from '../../platform/language.ts';
import { useBoardTheme } from '../../ui/appearance.ts';
import {
  ActionMenu,
  Avatar,
  addToast,
  Badge,
  Button,
  Checkbox,
  ColorSwatch,
  ContextMenu,
  confirm,
  Dialog,
  IconButton,
  ListState,
  type MenuGroup,
  Message,
  NumberField,
  PasswordField,
  Progress,
  Radio,
  SearchField,
  SegmentedControl,
  Select,
  Shortcut,
  SidePanel,
  SkeletonTiles,
  Slider,
  SplitView,
  Switch,
  Tabs,
  TextArea,
  TextField,
} from '../../ui/index.ts';
import { useStoredChoice } from '../../ui/storedChoice.ts';
import styles from './KitGallery.module.css';

/**
 * Each value is the colour, the label and the React key of its swatch, so a duplicate would give
 * two swatches the same key. The swatch at index 1, here #8d6e52, is shown as selected, and
 * reordering the list moves the selection to another colour.
 */
const COLORS = ['#c8b79a', '#8d6e52', '#5c6b5d', '#2f3b46', '#d9d4ca', '#b4553d'];
/**
 * The names are the ends of CSS custom properties: 'ink' is painted with var(--sorn-ink). A name
 * without such a property causes no error, but its swatch stays without a background.
 */
const GREYS = ['canvas', 'surface', 'surface-raised', 'hairline', 'outline', 'ink-faint', 'ink-muted', 'ink'];
/**
 * These follow the greys in one list that uses the name as the React key, so a name must not occur
 * in both arrays. With 8 greys and 6 signals, the section shows 14 swatches.
 */
const SIGNALS = ['tarvex', 'tarvex-active', 'success', 'warning', 'danger', 'danger-active'];

/**
 * Both menus receive this function itself, not its result, so they share one definition. The three
 * groups cover different kinds of entries: with icon and shortcut, with a heading and check marks,
 * and a dangerous one. The check marks are constants and each run is empty, so choosing an entry
 * changes nothing on this page.
 */
const menu = (): MenuGroup[] => [
  {
    entries: [
      { label: '이름 바꾸기', icon: Pencil, shortcut: 'F2', run: () => {} },
      { label: '복제', icon: Copy, shortcut: 'Mod+D', run: () => {} },
    ],
  },
  {
    heading: '정렬',
    entries: [
      { label: '최근 순', checked: true, run: () => {} },
      { label: '이름 순', checked: false, run: () => {} },
    ],
  },
  { entries: [{ label: '삭제', icon: Trash2, danger: true, run: () => {} }] },
];

/** Shows all controls of the UI kit on one page. Only available on the development server. */
export function KitGallery() {
  // The cast in the picker's onChange is not checked at runtime, so the picker's data must list
  // only values that setTheme accepts. The same holds for the language picker and choose.
  const theme = useBoardTheme();
  const language = useStoredChoice(languageSetting);
  // Shared by the project name field, the side panel and the dialog. Closing the panel or
  // canceling the dialog does not reset it, so a name typed there stays visible in the page.
  const [text, setText] = useState('거실 리모델링');
  const [query, setQuery] = useState('');
  // The button in the Floating section toggles the panel, while onClose only ever closes it. The
  // dialog differs: its button only opens it, and both onClose and the cancel button close it.
  const [panel, setPanel] = useState(false);
  const [dialog, setDialog] = useState(false);
  // Holds the id of the one pressed icon button. Clicking another button moves the pressed state,
  // and clicking the pressed one again leaves it pressed, because the id is set and not toggled.
  const [tool, setTool] = useState('type');

  // Samples with defaultValue or defaultChecked are given only a starting value and need no state
  // here. Others are fixed to show one condition: the email field receives the same incomplete
  // value and error on each render, and the two ListState samples differ only in their status. The
  // numbers fit together where they are related: 5 of 12 is about 42 percent, and the panes start
  // with 30 and 70, which add up to 100. The second Progress gets null because its share is
  // unknown.
  return (
    <div className={styles.layout}>
      <main className={styles.page}>
        <header className={styles.header}>
          <h1>Kit</h1>
          <SegmentedControl
            value={theme.choice}
            onChange={(choice) => theme.setTheme(choice as typeof theme.choice)}
            data={['system', 'dark', 'light']}
          />
          <SegmentedControl
            value={language.choice}
            onChange={(choice) => language.choose(choice as typeof language.choice)}
            data={['system', 'ko', 'en']}
          />
        </header>

        <Section title="Buttons">
          <Button variant="primary">새 프로젝트</Button>
          <Button icon={Plus}>보드 추가</Button>
          <Button variant="quiet">건너뛰기</Button>
          <Button variant="danger" icon={Trash2}>
            삭제
          </Button>
          <Button variant="primary" busy>
            저장하는 중
          </Button>
          <Button disabled>사용할 수 없음</Button>
          <Button size="sm" variant="primary">
            Small
          </Button>
          <Button size="sm">Small</Button>
          <span className={styles.group}>
            {[
              { id: 'type', icon: Type, label: '텍스트', shortcut: 'T' },
              { id: 'image', icon: Image, label: '이미지', shortcut: 'I' },
              { id: 'layers', icon: Layers, label: '레이어', shortcut: 'L' },
            ].map(({ id, ...button }) => (
              <IconButton key={id} {...button} pressed={tool === id} onClick={() => setTool(id)} />
            ))}
          </span>
          <Shortcut keys="Mod+K" />
        </Section>

        <Section title="Fields">
          <TextField label="프로젝트 이름" value={text} onChange={setText} hint="팀원에게도 보이는 이름이에요." />
          <TextField label="이메일" value="designer@" onChange={() => {}} error="이메일 주소를 끝까지 입력해 주세요." />
          <PasswordField label="비밀번호" defaultValue="concrete" onChange={() => {}} />
          <SearchField label="프로젝트와 도구 찾기" value={query} onChange={setQuery} shortcut="Mod+K" />
          <Select label="공간" defaultValue="거실" data={['거실', '주방', '침실', '욕실']} />
          <NumberField label="천장 높이" defaultValue={2400} suffix=" mm" step={10} />
          <TextArea label="메모" defaultValue="남향 창, 오후 4시 빛." onChange={() => {}} />
          <TextField label="잠긴 값" value="공유된 보드" disabled onChange={() => {}} />
        </Section>

        <Section title="Choices">
          <SegmentedControl data={['2D', '3D', 'VR']} />
          <Switch label="격자에 맞추기" defaultChecked />
          <Switch label="안내선" />
          <Checkbox label="원본 크기" defaultChecked />
          <Radio label="PNG" checked readOnly />
          <div style={{ width: 180 }}>
            <Slider defaultValue={40} thumbLabel="불투명도" />
          </div>
          <span className={styles.group}>
            {COLORS.map((color, index) => (
              <ColorSwatch key={color} color={color} label={color} selected={index === 1} />
            ))}
          </span>
        </Section>

        <Section title="Tabs and menus">
          <Tabs defaultValue="boards" style={{ flex: '1 0 320px' }}>
            <Tabs.List>
              <Tabs.Tab value="boards">보드</Tabs.Tab>
              <Tabs.Tab value="docs">문서</Tabs.Tab>
              <Tabs.Tab value="files">파일</Tabs.Tab>
            </Tabs.List>
          </Tabs>
          <ActionMenu groups={menu} align="start">
            <Button>메뉴</Button>
          </ActionMenu>
          <ContextMenu groups={menu}>
            <div className={styles.surface}>오른쪽 버튼으로 눌러 보세요</div>
          </ContextMenu>
        </Section>

        <Section title="Floating">
          <Button onClick={() => setDialog(true)}>Dialog</Button>
          <Button
            onClick={() =>
              void confirm({
                title: '이 보드를 삭제할까요?',
                message: '휴지통에서 30일 동안 되돌릴 수 있어요.',
                confirmLabel: '삭제',
                danger: true,
              })
            }
          >
            Confirm
          </Button>
          <Button
            onClick={() => {
              // One click adds two toasts, this one first. It passes only a type and a message and
              // leaves the rest to the defaults of addToast.
              addToast({ type: 'success', message: '이미지 12장을 저장했어요.' });
              // The fuller variant, with a title, an explicit duration and an action whose handler
              // is empty. Neither toast passes a replaceKey, unlike the one about lost edits on
              // the guest board.
              addToast({
                type: 'error',
                title: '업로드가 멈췄어요',
                message: '연결을 확인한 뒤 이어서 올릴 수 있어요.',
                duration: 0,
                actions: [{ label: '이어서 올리기', onClick: () => {} }],
              });
            }}
          >
            Toasts
          </Button>
          <Button icon={PanelRight} onClick={() => setPanel(!panel)}>
            Side panel
          </Button>
        </Section>

        <Section title="Marks">
          <Avatar name="김하늘" size={32} />
          <Avatar name="Mina" />
          <Badge>초안</Badge>
          <Badge tone="accent">공유됨</Badge>
          <Badge tone="success">저장됨</Badge>
          <Badge tone="warning">만료 임박</Badge>
          <Badge tone="danger">실패</Badge>
          <div style={{ width: 260 }}>
            <Progress label="파노라마 올리는 중" percent={42} detail="5 / 12" onCancel={() => {}} />
          </div>
          <div style={{ width: 260 }}>
            <Progress label="장면 분석 중" percent={null} />
          </div>
        </Section>

        <Section title="Lists">
          <div className={styles.third}>
            <ListState status="loading" isEmpty={false} empty={null} onRetry={() => {}}>
              {null}
            </ListState>
          </div>
          <div className={styles.third}>
            <ListState status="failed" isEmpty={false} empty={null} onRetry={() => {}}>
              {null}
            </ListState>
          </div>
          <div className={styles.third}>
            <Message title="아직 프로젝트가 없어요" icon={Folder}>
              <Button variant="primary">새 프로젝트</Button>
            </Message>
          </div>
          <div style={{ width: '100%' }}>
            <SkeletonTiles count={4} />
          </div>
        </Section>

        <Section title="Split">
          <SplitView className={styles.split}>
            <SplitView.Pane defaultSize={30} min={20}>
              <div className={styles.surface}>레이어</div>
            </SplitView.Pane>
            <SplitView.Pane defaultSize={70} min={30}>
              <div className={styles.surface}>캔버스</div>
            </SplitView.Pane>
          </SplitView>
        </Section>

        <Section title="Colours">
          {[...GREYS, ...SIGNALS].map((name) => (
            <span key={name} className={styles.colour}>
              <span style={{ background: `var(--sorn-${name})` }} />
              {name}
            </span>
          ))}
        </Section>
      </main>

      <SidePanel
        open={panel}
        onClose={() => setPanel(false)}
        title="재질"
        footer={<Button variant="primary">적용</Button>}
      >
        <TextField label="이름" value={text} onChange={setText} />
      </SidePanel>

      <Dialog
        open={dialog}
        onClose={() => setDialog(false)}
        title="새 프로젝트"
        actions={
          <>
            <Button onClick={() => setDialog(false)}>취소</Button>
            <Button variant="primary">만들기</Button>
          </>
        }
      >
        <TextField label="프로젝트 이름" value={text} onChange={setText} data-autofocus />
      </Dialog>
    </div>
  );
}

/**
 * Puts the samples into one row element below a heading. The styles of that row apply to the
 * direct children, which is why some samples are wrapped in an element with a width of their own.
 */
function Section({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className={styles.section}>
      <h2>{title}</h2>
      <div className={styles.row}>{children}</div>
    </section>
  );
}
