import { FileSpreadsheet, FileText, type LucideIcon, Presentation } from 'lucide-react';
import type { OfficeFileKind } from '../../../shared/office/officeFiles.ts';

const ICONS: Readonly<Record<OfficeFileKind, LucideIcon>> = {
  hwp: FileText,
  hwpx: FileText,
  docx: FileText,
  xlsx: FileSpreadsheet,
  pptx: Presentation,
};

export function OfficeIcon({ kind, size = 18 }: { kind: OfficeFileKind; size?: number }) {
  const Icon = ICONS[kind];
  return <Icon size={size} strokeWidth={size > 24 ? 1.2 : 1.6} aria-hidden />;
}
