import type { ComponentType } from 'react'
import { lazyComponent } from '../ui/LazyComponent.tsx'

/** The dialogs of the mail screens. Their code is loaded after the mail, before anybody can open one. */
const dialog = <Props extends object>(load: () => Promise<ComponentType<Props>>) => lazyComponent(load, 'Opening...')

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

/** Opened rarely, from the settings. */
export const MailImportDialog = lazyComponent(
  () => import('./transfer/MailImportDialog.tsx').then((part) => part.MailImportDialog),
  'Opening mail import...',
  { noPreload: true },
)
export const MailBackupDialog = lazyComponent(
  () => import('./transfer/MailBackupDialog.tsx').then((part) => part.MailBackupDialog),
  'Opening mail export...',
  { noPreload: true },
)
export const MailRulesDialog = lazyComponent(
  () => import('./rules/MailRulesDialog.tsx').then((part) => part.MailRulesDialog),
  'Opening mail rules...',
  { noPreload: true },
)
export const AutomaticReplyDialog = lazyComponent(
  () => import('./rules/AutomaticReplyDialog.tsx').then((part) => part.AutomaticReplyDialog),
  'Opening automatic replies...',
  { noPreload: true },
)
