/*
 * Asks the office source how a document can be opened, offers the matching buttons, and then hands
 * over to the editor. Choosing a button requests a launch, checks it, renders the iframe and
 * submits the token into it, in that order. From then on `OpenDocument` replaces this dialog. A
 * failure in any step leaves or brings back the dialog with an error.
 */
import { useEffect, useEffectEvent, useId, useState } from 'react'
import { flushSync } from 'react-dom'
import type { FileItem } from '../../../shared/files/files.ts'
import type { OfficeLaunch, OfficeOptions } from '../../../shared/files/office.ts'
import { formatTime } from '../../lib/local-date-time.ts'
import { Alert } from '../../ui/Alert.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useLatestRequest } from '../../ui/use-latest-request.ts'
import { useTask } from '../../ui/use-task.ts'
import type { DialogContext } from '../file-dialog.ts'
import { displayName } from '../file-texts.ts'
import { useFiles, useFilesSource } from '../use-files.ts'
import { OpenDocument } from './OpenDocument.tsx'
import { checkLaunch, sendLaunch } from './office-launch.ts'

interface OfficeEditorFrameProps extends Pick<DialogContext, 'accountId'> {
  item: FileItem
}

/** Shows how a document can be opened, then opens it in the editor. */
export function OfficeEditorFrame({ item, accountId }: OfficeEditorFrameProps) {
  const files = useFiles()
  const { office } = useFilesSource()
  const options = useLatestRequest<OfficeOptions>('Editor availability could not load.')
  // Separate from `options`, so a failed launch keeps the loaded options and their buttons, and
  // the user can simply choose again.
  const opening = useTask()
  const [launch, setLaunch] = useState<OfficeLaunch>()
  // Must be the same for the iframe and the form that targets it. Punctuation from React's ID is
  // removed, so ':r1:' gives 'office-r1'.
  const frameName = `office-${useId().replace(/[^a-z\d]/gi, '')}`
  const name = displayName(item)
  const label = `Document editor: ${name}`
  const busy = options.busy || opening.busy
  const error = options.error || opening.error
  const close = () => files.finishDialog('')

  // An effect event can read the current props without making them dependencies. The options are
  // therefore requested on mount, not each time `item` is a new object.
  const loadOptions = useEffectEvent(() => {
    if (office && !options.data) options.run((signal) => office.options(accountId, item, signal))
  })
  useEffect(() => loadOptions(), [])

  const open = (action: OfficeLaunch['action']) =>
    opening.run(async (signal) => {
      if (!office) return
      // Nothing is rendered or sent before this check passes, since the form carries the access
      // token.
      const valid = checkLaunch(await office.launch(accountId, item, action, signal), action, office.origins)
      // The dialog may have been closed or the task canceled during the request. Its result must
      // not open an editor anymore.
      signal.throwIfAborted()
      // The iframe must exist before the form is submitted. Otherwise, the browser would open a new window.
      flushSync(() => setLaunch(valid))
      try {
        sendLaunch(valid, frameName)
      } catch {
        // Removes the iframe that never received its document, so the dialog with its buttons and
        // the error returns.
        setLaunch(undefined)
        throw new Error('The browser could not open the editor. Try opening the document again.')
      }
    }, 'The editor could not open.')

  if (launch) return <OpenDocument launch={launch} name={name} label={label} frameName={frameName} onClose={close} />
  // Both default to false, so no button shows before the options arrive. The note about an
  // unsupported format waits for `options.data`, or it would appear during loading.
  const { view = false, edit = false, savedAt } = options.data ?? {}
  return (
    <Dialog
      area="DOCUMENT WORKSPACE"
      title={name}
      label={label}
      closeLabel="Close document editor"
      onClose={close}
      footer={
        (view || edit) && (
          <>
            {view && (
              <button type="button" disabled={busy} onClick={() => open('view')}>
                View document
              </button>
            )}
            {edit && (
              // biome-ignore lint/a11y/noAutofocus: the button appears late, and is the purpose of the dialog
              <button type="button" className="primary" autoFocus disabled={busy} onClick={() => open('edit')}>
                Edit document
              </button>
            )}
          </>
        )
      }
    >
      <h3>Open your document</h3>
      <p>Your configured editor opens here. Saving updates the file in your connected storage.</p>
      {savedAt !== undefined && (
        <p className="note">
          The latest changes are not in this file yet, because the mail server is not accepting them at the moment. They
          are stored safely, and will be saved at about {formatTime(savedAt)}. Wait until then before you edit the
          document.
        </p>
      )}
      {options.data && !view && !edit && (
        <p>This file format is not supported by your configured editor. You can still download it from Files.</p>
      )}
      <StatusLine busy={busy}>{busy && 'Connecting to editor…'}</StatusLine>
      {error && (
        <Alert onRetry={options.data ? undefined : options.retry} retryLabel="Retry availability">
          {error}
        </Alert>
      )}
    </Dialog>
  )
}
