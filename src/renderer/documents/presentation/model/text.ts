/** The text of a shape or table cell, with everything that is needed to draw it and to write it back. */
import type { GlowEffect, GradientFill, ShadowEffect, Sides } from './appearance.ts';

export interface TextBody {
  paragraphs: TextParagraph[];
  insets: Sides;
  autofit: 'none' | 'shrink' | 'resize';
  fontScale?: number;
  lnSpcReduction?: number;
  wrap: boolean;
  anchor?: TextAnchor;
  anchorCtr?: boolean;
  vert?: 'eaVert' | 'vert' | 'vert270' | 'wordArtVert';
  numCol?: number;
  spcCol?: number;
  extrusion3d?: TextExtrusion;
  txWarp?: TextWarp;
}

export type TextAnchor = 'top' | 'middle' | 'bottom';
export type TextAlign = 'left' | 'center' | 'right' | 'justify';

export interface TextExtrusion {
  depthEmu: number;
  color: string;
  latDeg: number;
  lonDeg: number;
}

export interface TextWarp {
  prst: string;
  adj?: Record<string, number>;
}

/** Each value is either a percentage or in points, never both. */
export interface ParagraphSpacing {
  /** 100 is single spacing. */
  lineHeight?: number;
  lineExact?: number;
  spaceBefore?: number;
  spaceBeforePct?: number;
  spaceAfter?: number;
  spaceAfterPct?: number;
}

export interface TextParagraph extends ParagraphSpacing {
  runs: TextRun[];
  align?: TextAlign;
  /** Where the alignment came from. */
  alignSrc?: string;
  rtl?: boolean;
  hangingPunct?: boolean;
  latinLnBrk?: boolean;
  eaLnBrk?: boolean;
  /** From 0 to 8. */
  level?: number;
  pPrExplicit: ExplicitParagraphProperties;
  bullet?: Bullet;
  marL?: number;
  marR?: number;
  indent?: number;
  defTabSz?: number;
  tabStops?: TabStop[];
  defRPr?: ParagraphRunDefaults;
}

/** The properties that the paragraph sets itself. All others are inherited. */
export type ExplicitParagraphProperties = Partial<
  Record<
    | ('align' | 'lnSpc' | 'spcBef' | 'spcAft' | 'bullet' | 'marL' | 'marR' | 'indent' | 'defTabSz' | 'tabLst')
    | ('hangingPunct' | 'latinLnBrk' | 'eaLnBrk'),
    true
  >
>;

export interface TabStop {
  pos: number;
  algn?: string;
}

export interface Bullet {
  type: 'none' | 'char' | 'number' | 'blip';
  char?: string;
  numType?: string;
  startAt?: number;
  /** The relationship of the slide that names the picture. */
  blipEmbedId?: string;
  mediaRef?: string;
  font?: string;
  color?: string;
  colorNodeXml?: string;
  sizePct?: number;
  sizePt?: number;
}

export interface ParagraphRunDefaults {
  fontSize?: number;
  bold?: boolean;
  italic?: boolean;
  cap?: string;
  color?: string;
  colorNodeXml?: string;
  latinFont?: string;
  eaFont?: string;
  csFont?: string;
}

export interface RunStyleSources {
  fontSize: string;
  bold: string;
  italic: string;
  color: string;
  fontFamily: string;
}

export interface TextRun {
  /** A line break is a run of its own that holds one line feed. */
  text: string;
  styleSrc: RunStyleSources;
  bold: boolean;
  boldImplicit?: boolean;
  italic: boolean;
  italicImplicit?: boolean;
  cap?: string;
  capExplicit?: string;
  underline?: boolean;
  underlineStyle?: string;
  underlineExplicitNone?: boolean;
  underlineImplicit?: boolean;
  strike?: boolean;
  strikeStyle?: string;
  strikeExplicitNone?: boolean;
  /** As written in the file. `fontFamily` is the resolved font. */
  latinFont?: string;
  eaFont?: string;
  csFont?: string;
  fontImplicit?: boolean;
  /** In points. */
  fontSize?: number;
  fontSizeImplicit?: boolean;
  letterSpacing?: number;
  kern?: number;
  /** Percent of the font size. */
  baseline?: number;
  fontFamily?: string;
  /** The font for Latin letters in an East Asian text. */
  latinFamily?: string;
  fontScriptHint?: string;
  color?: string;
  colorFollowsTheme?: boolean;
  colorNodeXml?: string;
  colorInherited?: boolean;
  highlight?: string;
  outline?: { color: string; widthEmu: number };
  shadow?: ShadowEffect;
  gradient?: Pick<GradientFill, 'stops' | 'angle' | 'scaled'>;
  glow?: GlowEffect;
  reflection?: boolean;
  hyperlinkRId?: string;
  /** An address, "slide:" and the index of a slide, or "action:" and a code. */
  hyperlink?: string;
  hyperlinkAction?: string;
  hyperlinkTooltip?: string;
  /** Such as "slidenum". */
  field?: string;
  /** An equation, which is shown as plain text and written back as it was. */
  rawXml?: string;
  /** Marks the end of an empty paragraph and holds its font size. */
  paraMark?: boolean;
}
