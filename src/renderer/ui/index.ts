/**
 * The component kit. Screens take their controls from here, and their colors and sizes from tokens.css. Components that
 * Mantine already provides are re-exported with the program's theme. Screens may also use other Mantine components
 * directly.
 */
export {
  Checkbox,
  Popover,
  Radio,
  SegmentedControl,
  Select,
  Slider,
  Splitter as SplitView,
  Switch,
  Tabs,
} from '@mantine/core';
export { BackLink } from './BackLink.tsx';
export { Button, IconButton, type IconButtonProps, TextButton, Tip } from './Button.tsx';
export { ColorCodeField } from './ColorCodeField.tsx';
export { askWhich, confirm } from './confirm.tsx';
export { Dialog } from './Dialog.tsx';
export { useEscape } from './escape.ts';
export { Form, FormFailure, SettingsForm } from './Form.tsx';
export { PasswordField, SearchField, TextArea, TextField } from './fields.tsx';
export { keepCommandsFromPage, useFocusInside } from './focusInside.ts';
export { ignoreDoubleClick } from './ignoreDoubleClick.ts';
export { ListState, Message, Skeleton, SkeletonRows, SkeletonTiles } from './ListState.tsx';
export { Avatar, type AvatarProps, Badge, ColorSwatch, CountBadge } from './marks.tsx';
export { ActionMenu, ContextMenu, type MenuAction, type MenuAnchor, type MenuGroup, PointMenu } from './menus.tsx';
export { moveFocusWithArrows } from './moveFocusWithArrows.ts';
export { NumberField } from './NumberField.tsx';
export { Opening } from './Opening.tsx';
export { Progress } from './Progress.tsx';
export { RetryButton } from './RetryButton.tsx';
export { SearchableMenu } from './SearchableMenu.tsx';
export { Shortcut } from './Shortcut.tsx';
export { SidePanel } from './SidePanel.tsx';
export { addToast, dismissToast, isToastShown, type Toast } from './toasts.tsx';
export { UndoButtons } from './UndoButtons.tsx';
export { useIsPhone } from './useIsPhone.ts';
export { usePrefersReducedMotion } from './usePrefersReducedMotion.ts';
