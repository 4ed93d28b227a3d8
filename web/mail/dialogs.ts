import type { ComponentType } from 'react'
import { lazyPart } from '../ui/LazyPart.tsx'

/** The dialogs of the mail screens. Their code comes after the mail: nobody opens one before there is any. */
const dialog = <Props extends object>(load: () => Promise<ComponentType<Props>>) => lazyPart(load, 'Opening...')

export const BulkTagDialog = dialog(() => import('./tags/BulkTagDialog.tsx').then((part) => part.BulkTagDialog))
export const FilePreviewDialog = dialog(() =>
  import('../preview/FilePreviewDialog.tsx').then((part) => part.FilePreviewDialog),
)
export const FolderDialog = dialog(() => import('./folders/FolderDialog.tsx').then((part) => part.FolderDialog))
export const MailExportDialog = dialog(() =>
  import('./list/MailExportDialog.tsx').then((part) => part.MailExportDialog),
)
export const MailSearchDialog = dialog(() =>
  import('./search/MailSearchDialog.tsx').then((part) => part.MailSearchDialog),
)
export const MoveLabelDialog = dialog(() => import('./list/MoveLabelDialog.tsx').then((part) => part.MoveLabelDialog))
export const TagCatalogDialog = dialog(() =>
  import('./tags/TagCatalogDialog.tsx').then((part) => part.TagCatalogDialog),
)
export const TagEditorPopover = dialog(() =>
  import('./tags/TagEditorPopover.tsx').then((part) => part.TagEditorPopover),
)

/** Opened once in a while, from the settings. */
export const MailImportDialog = lazyPart(
  () => import('./transfer/MailImportDialog.tsx').then((part) => part.MailImportDialog),
  'Opening mail import...',
  { seldom: true },
)
export const MailBackupDialog = lazyPart(
  () => import('./transfer/MailBackupDialog.tsx').then((part) => part.MailBackupDialog),
  'Opening mail export...',
  { seldom: true },
)
export const MailRulesDialog = lazyPart(
  () => import('./rules/MailRulesDialog.tsx').then((part) => part.MailRulesDialog),
  'Opening mail rules...',
  { seldom: true },
)
export const AutomaticReplyDialog = lazyPart(
  () => import('./rules/AutomaticReplyDialog.tsx').then((part) => part.AutomaticReplyDialog),
  'Opening automatic replies...',
  { seldom: true },
)
