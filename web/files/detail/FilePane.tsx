/*
 * Renders the details of the item that the files store holds open, and nothing while none is.
 * `OpenFile` builds one set of actions per render with `fileActions` and spreads it over the pane:
 * preview, folder download and document editor in the body, the changes in a block of their own,
 * and opening a folder or downloading a file in the footer. The same set fills the context menu.
 * Clicks run the actions, and the store's new state makes the pane render again.
 */
import { useEffect, useRef } from 'react'
import type { FileItem } from '../../../shared/files/files.ts'
import { downloadLocation } from '../../lib/start-download.ts'
import { useStore } from '../../lib/use-store.ts'
import { previewFormatOf } from '../../preview/preview.ts'
import { Alert } from '../../ui/Alert.tsx'
import { type Action, menuItems } from '../../ui/action.ts'
import { addToContextMenu } from '../../ui/context-menu.ts'
import { Icon } from '../../ui/Icon.tsx'
import { IconButton } from '../../ui/IconButton.tsx'
import { useScrollMemory } from '../../ui/use-scroll-memory.ts'
import { workspaceScope } from '../../workspace/account.ts'
import { useSection, useSource } from '../../workspace/use-workspace.ts'
import { fileActions, previewState } from '../file-actions.ts'
import { displayName, fileDateText, fileKindLabel, fileSizeText } from '../file-texts.ts'
import { FileThumbnail } from '../thumbnails/FileThumbnail.tsx'
import { useFiles } from '../use-files.ts'
import './file-pane.css'

/** Shows the details of the open item, and its actions. */
export function FilePane() {
  const item = useStore(useFiles(), ({ openItem }) => openItem)
  // The key remounts the pane when another item opens, so the title gets the focus again. A
  // reloaded copy of the same item keeps its id, and with it the mounted pane and the user's
  // focus.
  return item && <OpenFile key={item.id} item={item} />
}

function OpenFile({ item }: { item: FileItem }) {
  const files = useFiles()
  const { accountId, collection } = useStore(files, ({ view }) => view)
  // The actions depend on these.
  useStore(files.list, ({ lastPage }) => lastPage)
  // The results of both calls are dropped, as they are made for the rerender: `fileActions` reads
  // the page and the favorites directly from the store. Without this one, the star could keep its
  // old label after a click.
  useStore(files.library, ({ value }) => value)
  const title = useRef<HTMLHeadingElement>(null)
  const scroller = useRef<HTMLDivElement>(null)
  // The JSON array keeps the two ids apart: account "a" with item "bc" and account "ab" with item
  // "c" would be the same key if they were simply joined.
  useScrollMemory(scroller, workspaceScope(useSource()), 'file-detail-scroll', JSON.stringify([accountId, item.id]), {
    ready: useSection() === 'files',
  })
  // Runs once per mount. The title's `tabIndex` of -1 lets a script focus it without adding a tab
  // stop, and `preventScroll` keeps the focus from moving the scroll position.
  useEffect(() => title.current?.focus({ preventScroll: true }), [])
  const actions = fileActions(files, item)
  // `changes` is whatever isn't named here, from `share` to `delete`. A new action in
  // `fileActions` therefore shows up in that block unless it is taken out here. `open` and
  // `document` hide the browser's globals in the rest of this function.
  const { open, preview, document, favorite, download, ...changes } = actions
  return (
    <aside
      ref={(element) => (element ? addToContextMenu(element, () => menuItems(actions)) : undefined)}
      className="file-pane"
      aria-label="File details"
    >
      <header>
        <span>FILE DETAILS</span>
        <IconButton name="x" label="Close file details" onClick={files.closeDetails} />
      </header>
      <div ref={scroller} className="scroller">
        <Cover item={item} preview={preview} />
        <div className="file-title">
          <h2 ref={title} tabIndex={-1} dir="auto">
            {displayName(item)}
          </h2>
          <IconButton
            name="star"
            label={favorite.label}
            aria-pressed={files.library.isFavorite(item.id)}
            onClick={favorite.run}
          />
        </div>
        {collection !== 'folder' && (
          <button type="button" onClick={() => files.showFolder(item.parentId)}>
            Open containing folder
          </button>
        )}
        {preview.allowed && actionButton(preview)}
        <PreviewNote item={item} />
        {open.allowed && actionButton(download)}
        {document.allowed && actionButton(document)}
        <dl>
          <dt>Type</dt>
          <dd>{fileKindLabel(item)}</dd>
          <dt>Size</dt>
          <dd>{fileSizeText(item.size) || 'Not available'}</dd>
          <dt>Modified</dt>
          <dd>
            <bdi>{fileDateText(item.modified)}</bdi>
          </dd>
          <dt>Created</dt>
          <dd>
            <bdi>{fileDateText(item.created)}</bdi>
          </dd>
        </dl>
        <div className="file-changes">
          {Object.values(changes)
            .filter(({ allowed }) => allowed)
            .map(actionButton)}
        </div>
      </div>
      <footer>
        {open.allowed ? (
          <button type="button" className="primary" onClick={open.run}>
            {open.label}
          </button>
        ) : (
          <Download item={item} action={download} />
        )}
      </footer>
    </aside>
  )
}

/** A thumbnail of the file. A click opens the preview. */
function Cover({ item, preview }: { item: FileItem; preview: Action }) {
  const thumbnail = <FileThumbnail item={item} />
  if (!preview.allowed) return <div className="file-cover">{thumbnail}</div>
  // Hidden from screen readers and skipped by the Tab key, because the labelled preview button in
  // the pane runs the same action.
  return (
    <button type="button" className="file-cover" tabIndex={-1} aria-hidden="true" onClick={preview.run}>
      {thumbnail}
    </button>
  )
}

function actionButton({ id, icon, label, group, run }: Action) {
  return (
    <button key={id} type="button" className={group === 'remove' ? 'danger' : 'button'} onClick={run}>
      <Icon name={icon} />
      {label}
    </button>
  )
}

function Download({ item, action }: { item: FileItem; action: Action }) {
  const { downloads } = useFiles()
  const { busy, target, error } = useStore(downloads, (state) => state)
  // The task is shared by the whole section, so `busy` may be due to another file. If A is being
  // prepared while B is open, B's button is disabled but keeps its label, and an error of A isn't
  // shown here.
  const isTarget = target === item.id
  if (!action.allowed) return item.kind !== 'folder' && <p className="note">{unavailableReason(item)}</p>
  return (
    <>
      <button type="button" className="primary" disabled={busy} aria-busy={busy && isTarget} onClick={action.run}>
        <Icon name="download" />
        {busy && isTarget ? 'Preparing...' : action.label}
      </button>
      {busy && (
        <button type="button" onClick={downloads.cancel}>
          Cancel preparation
        </button>
      )}
      <p className="note">Track or cancel downloads {downloadLocation('in your browser')}.</p>
      {error && isTarget && <Alert>{error}</Alert>}
    </>
  )
}

function unavailableReason({ kind }: FileItem): string {
  if (kind === 'link') return 'Symbolic links are listed without following their targets.'
  if (kind === 'unknown') return 'This server item type is not supported yet.'
  return 'Download is unavailable with your current permissions.'
}

function PreviewNote({ item }: { item: FileItem }) {
  if (previewState(item) !== 'too-large') return null
  // Asks for the format as if the file were empty, so that its real size has no influence on the
  // answer.
  const isText = previewFormatOf({ ...item, size: 0 })?.kind === 'text'
  // These sizes are fixed text, while `previewState` compares with `format.limit`. If a limit
  // changes, this text has to follow.
  const limits = isText ? 'text files up to 2 MiB' : 'files up to 32 MiB'
  return <p className="note">Preview is available for {limits}. Download this file to open it.</p>
}
