/*
 * Controls for images that are embedded in a message: a button that shows or hides them, a bar
 * that loads the rest, and a context menu action that downloads one. The first two work on the
 * state of useInlineImages, which the caller passes in, so they agree on what is loaded. The
 * download fetches the image again as an attachment and doesn't change that state.
 */
import type { MailMessage } from '../../api/message.ts'
import { errorMessage } from '../../lib/error-message.ts'
import { DOWNLOAD_STARTED } from '../../lib/start-download.ts'
import type { ContextMenuAction } from '../../ui/context-menu.ts'
import { Icon } from '../../ui/Icon.tsx'
import { useDownload } from '../../ui/use-download.ts'
import { useSource, useWorkspace } from '../../workspace/use-workspace.ts'
import { MessageBar } from './MessageBar.tsx'
import type { EmbeddedImages } from './use-inline-images.ts'

const DOWNLOAD_FAILED = 'The image could not be downloaded.'

export function EmbeddedImagesTool({ embedded: { images, loading, load, hide } }: { embedded: EmbeddedImages }) {
  const areImagesShown = images.size > 0
  const label = loading ? 'Loading images…' : areImagesShown ? 'Hide embedded images' : 'Show embedded images'
  // Without its images, a message can look broken. If they are hidden, the button has a label instead of just an icon.
  const hasLabel = !areImagesShown && !loading
  return (
    <button
      type="button"
      className={hasLabel ? 'show-embedded' : 'icon-btn'}
      title={label}
      data-action="image"
      aria-label={label}
      aria-pressed={areImagesShown}
      disabled={loading}
      onClick={areImagesShown ? hide : load}
    >
      <Icon name="image" />
      {hasLabel && label}
    </button>
  )
}

export function RemainingImages({ embedded, onLoadMore }: { embedded: EmbeddedImages; onLoadMore(): void }) {
  const { images, missing, loading, load } = embedded
  // As long as no image is shown, the tool above is the way to load them. With 10 images of which
  // 8 are loaded, the bar says that 2 are remaining.
  if (!images.size || !missing) return null
  const loadMore = () => {
    // Called before loading starts, because the pressed button is then disabled and the bar
    // disappears once nothing is missing. The message view uses this to move the focus to the
    // message.
    onLoadMore()
    load()
  }
  return (
    <MessageBar>
      <p>
        {missing} embedded {missing === 1 ? 'image' : 'images'} remaining.
      </p>
      <button type="button" disabled={loading} onClick={loadMore}>
        {loading ? 'Loading images…' : 'Load remaining embedded images'}
      </button>
    </MessageBar>
  )
}

/** Embedded images aren't listed as files, so the context menu offers to download them. */
export function useImageActions(
  { id, inlineImages }: MailMessage,
  images: EmbeddedImages['images'],
): (target: Element) => ContextMenuAction[] {
  const prepare = useSource().attachmentDownload
  const { notify } = useWorkspace().notices
  const { busy, start } = useDownload(DOWNLOAD_FAILED)
  // Expects that the source has attachmentDownload. The returned function offers the action only
  // in that case.
  const download = async (partId: string) => {
    const started = await start((signal) =>
      prepare!(id, partId, signal).catch((error: unknown) => {
        // Canceling isn't a failure, so it gets no notice.
        if (!signal.aborted) notify(errorMessage(error, DOWNLOAD_FAILED), 'nav')
        // Without this, start would take the failed download for a finished one.
        throw error
      }),
    )
    if (started) notify(DOWNLOAD_STARTED, 'nav')
  }
  return (target) => {
    // The image in the message has the same string as its src that the map holds for its cid, so
    // comparing the two finds the part to download. A remote image matches no entry, and an
    // element that isn't an image gives false here. Both get an empty list of actions.
    const source = target.localName === 'img' && target.getAttribute('src')
    const image = source && inlineImages.find(({ cid }) => images.get(cid) === source)
    return image && prepare ? [{ label: 'Download file', disabled: busy, run: () => void download(image.partId) }] : []
  }
}
