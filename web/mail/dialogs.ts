/*
 * Defines the dialogs of the mail screens as lazy components, each with a loader that runs a
 * dynamic `import()` and a text for the meantime. Those made with `dialog` share one text, while
 * the four that are opened from the settings bring their own and opt out of preloading with
 * `noPreload`. Screens should take a dialog from here, because a static import of its module would
 * load the code together with the importer.
 */
import type { ComponentType } from 'react'
import { lazyComponent } from '../ui/LazyComponent.tsx'

/** The dialogs of the mail screens. Their code is loaded after the mail, before anybody can open one. */
const dialog = <Props extends object>(load: () => Promise<ComponentType<Props>>) => lazyComponent(load, 'Opening...')

/**
 * These modules use named exports, so `then` picks the component out of the module object, as
 * `load` has to resolve to the component itself.
 */
export const BulkTagDialog = dialog(() => import('./tags/BulkTagDialog.tsx').then((module) => module.BulkTagDialog))
export const FilePreviewDialog = dialog(() =>
  import('../preview/FilePreviewDialog.tsx').then((module) => module.FilePreviewDialog),
)
export const FolderDialog = dialog(() => import('./folders/FolderDialog.tsx').then((module) => module.FolderDialog))
export const MailExportDialog = dialog(() =>
  import('./list/MailExportDialog.tsx').then((module) => module.MailExportDialog),
)
export const MailSearchDialog = dialog(() =>
  import('./search/MailSearchDialog.tsx').then((module) => module.MailSearchDialog),
)
export const MoveLabelDialog = dialog(() =>
  import('./list/MoveLabelDialog.tsx').then((module) => module.MoveLabelDialog),
)
export const TagCatalogDialog = dialog(() =>
  import('./tags/TagCatalogDialog.tsx').then((module) => module.TagCatalogDialog),
)
export const TagEditorPopover = dialog(() =>
  import('./tags/TagEditorPopover.tsx').then((module) => module.TagEditorPopover),
)

/** Opened rarely, from the settings. */
export const MailImportDialog = lazyComponent(
  () => import('./transfer/MailImportDialog.tsx').then((module) => module.MailImportDialog),
  'Opening mail import...',
  { noPreload: true },
)
export const MailBackupDialog = lazyComponent(
  () => import('./transfer/MailBackupDialog.tsx').then((module) => module.MailBackupDialog),
  'Opening mail export...',
  { noPreload: true },
)
export const MailRulesDialog = lazyComponent(
  () => import('./rules/MailRulesDialog.tsx').then((module) => module.MailRulesDialog),
  'Opening mail rules...',
  { noPreload: true },
)
export const AutomaticReplyDialog = lazyComponent(
  () => import('./rules/AutomaticReplyDialog.tsx').then((module) => module.AutomaticReplyDialog),
  'Opening automatic replies...',
  { noPreload: true },
)
