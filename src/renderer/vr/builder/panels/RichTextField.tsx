import { Input } from '@mantine/core';
import { AlignCenter, AlignLeft, AlignRight, Bold, Italic, List, type LucideIcon, Underline } from 'lucide-react';
import { type ClipboardEvent, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { toggleList } from '../../../board/text/replaceHtmlKeepingCaret.ts';
import { IconButton } from '../../../ui/index.ts';
import { sanitizeVrInfoHtml, vrInfoHtmlToText } from '../../viewer/sanitizeVrHtml.ts';
import {
  applyEditorFontSize,
  readCopiedText,
  readEditorFontSize,
  readEditorTextAlign,
  replaceMarkedFontSize,
} from './editorFormats.ts';
import styles from './RichTextField.module.css';

export interface RichTextFieldProps {
  label: string;
  html: string;
  onChange: (html: string, text: string) => void;
  disabled?: boolean;
}

const FONT_SIZES = [12, 14, 16, 20, 24, 32];
const DEFAULT_SIZE = 14;
/** The size of stored texts that still have the browser's largest size instead of one in pixels. */
const BROWSER_LARGEST_SIZE = 48;
/** Empty lines at the end. Visitors would see them as a gap below the text. */
const EMPTY_LINES_AT_END = /(?:<(div|p)><br><\/\1>|<br>)+$/;
const MARKS = [
  ['bold', Bold],
  ['italic', Italic],
  ['underline', Underline],
  ['insertUnorderedList', List],
] as const;
const ALIGNMENTS: readonly (readonly [align: 'left' | 'center' | 'right', command: string, icon: LucideIcon])[] = [
  ['left', 'justifyLeft', AlignLeft],
  ['center', 'justifyCenter', AlignCenter],
  ['right', 'justifyRight', AlignRight],
];

export function RichTextField({ label, html, onChange, disabled = false }: RichTextFieldProps) {
  const { t } = useTranslation('vrBuilder');
  const editor = useRef<HTMLDivElement>(null);
  const written = useRef<string | null>(null);
  const chosenSize = useRef(BROWSER_LARGEST_SIZE);
  const [format, setFormat] = useState<{ size: number; align: string }>({ size: DEFAULT_SIZE, align: 'left' });

  useEffect(() => {
    // What the user typed here comes back as the new `html`. Writing it to the editor again would move the caret.
    if (!editor.current || written.current === html) return;
    editor.current.innerHTML = sanitizeVrInfoHtml(html);
    replaceMarkedFontSize(editor.current, BROWSER_LARGEST_SIZE);
    written.current = html;
  }, [html]);

  const report = () => {
    if (!editor.current) return;
    replaceMarkedFontSize(editor.current, chosenSize.current);
    const clean = sanitizeVrInfoHtml(editor.current.innerHTML).replace(EMPTY_LINES_AT_END, '');
    const text = vrInfoHtmlToText(clean);
    written.current = text ? clean : '';
    onChange(written.current, text);
  };
  const readFormat = () => {
    if (!editor.current) return;
    const size = readEditorFontSize(editor.current, DEFAULT_SIZE);
    setFormat({ size, align: readEditorTextAlign(editor.current) });
  };
  const run = (command: string, value?: string) => {
    editor.current?.focus();
    document.execCommand('styleWithCSS', false, 'true');
    if (editor.current && command.endsWith('List')) toggleList(editor.current, command);
    else document.execCommand(command, false, value);
    report();
    readFormat();
  };
  const paste = (event: ClipboardEvent) => {
    event.preventDefault();
    const { html: copied, plain } = readCopiedText(event.clipboardData);
    if (copied) document.execCommand('insertHTML', false, copied);
    // Without text, for example when an image was copied, the command would delete the selected text.
    else if (plain) document.execCommand('insertText', false, plain);
  };

  return (
    <Input.Wrapper label={label} labelElement="div">
      <div className={styles.rich}>
        <header>
          {MARKS.map(([command, icon]) => (
            <IconButton key={command} icon={icon} size="sm" label={t(`rich.${command}`)} onClick={() => run(command)} />
          ))}
          {ALIGNMENTS.map(([align, command, icon]) => (
            <IconButton
              key={align}
              icon={icon}
              size="sm"
              label={t(`rich.${align}`)}
              pressed={format.align === align}
              onClick={() => run(command)}
            />
          ))}
          <select
            aria-label={t('rich.size')}
            value={format.size}
            onChange={(event) => {
              if (!editor.current) return;
              const size = Number(event.currentTarget.value);
              chosenSize.current = size;
              editor.current.focus();
              applyEditorFontSize(editor.current, size);
              report();
              // Without a selection, only the text that is typed next has this size.
              setFormat((current) => ({ ...current, size }));
            }}
          >
            {[...new Set([...FONT_SIZES, format.size])]
              .sort((one, other) => one - other)
              .map((size) => (
                <option key={size}>{size}</option>
              ))}
          </select>
          <input
            type="color"
            aria-label={t('rich.color')}
            title={t('rich.color')}
            onChange={(event) => run('foreColor', event.currentTarget.value)}
          />
        </header>
        {/* biome-ignore lint/a11y/useSemanticElements: a text area cannot contain formatted text */}
        <div
          ref={editor}
          role="textbox"
          tabIndex={disabled ? -1 : 0}
          aria-multiline
          aria-label={label}
          contentEditable={!disabled}
          suppressContentEditableWarning
          onInput={report}
          onPaste={paste}
          onKeyUp={readFormat}
          onMouseUp={readFormat}
        />
      </div>
    </Input.Wrapper>
  );
}
