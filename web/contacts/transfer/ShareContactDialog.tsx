/*
 * Prepares one contact as a vCard as soon as the dialog opens, then offers the finished file
 * through its buttons. An effect resolves the contact to ids, exports them and wraps the result in
 * a named File. Until that is ready, the body shows a status line or, after a failure, an alert
 * with a button to retry. Email and app sharing run through one task, whose busy state disables
 * the buttons and whose error appears in the same alert.
 */
import { useEffect } from 'react'
import type { ContactSummary } from '../../../shared/contacts/contacts.ts'
import { downloadBlob } from '../../lib/start-download.ts'
import { useStore } from '../../lib/use-store.ts'
import { Alert } from '../../ui/Alert.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { Icon } from '../../ui/Icon.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useLatestRequest } from '../../ui/use-latest-request.ts'
import { useTask } from '../../ui/use-task.ts'
import { useWorkspace } from '../../workspace/use-workspace.ts'
import { useContactAccount } from '../use-contacts.ts'
import { exportFile } from './export-file.ts'
import { withMembers } from './with-members.ts'

interface ShareContactDialogProps {
  contact: ContactSummary
  onClose(): void
}

const NOT_PREPARED = 'The contact card could not be prepared.'

/** Shares a contact as a vCard: as a download, by email or with another app. */
export function ShareContactDialog({ contact: { id, kind, name }, onClose }: ShareContactDialogProps) {
  const { source, accountId } = useContactAccount()
  const { commands, environment } = useWorkspace()
  const { clock } = environment
  const compose = useStore(commands, ({ composeWithFile }) => composeWithFile)
  const { data: file, error: loadError, run, retry } = useLatestRequest<File>(NOT_PREPARED)
  const { busy, error, run: share } = useTask()
  // Depends on the id, kind and name instead of the contact object, so a new object with equal
  // values doesn't start another export. Exporting before the click also helps navigator.share,
  // which needs a recent user gesture that a slow export could outlast.
  useEffect(() => {
    run(async (signal) => {
      const ids = await withMembers(source, accountId, [{ id, kind }], signal)
      // exportFile reports progress through setStatus, but this dialog shows a fixed text, so the
      // reports are dropped.
      const context = { stop: signal, clock, setStatus() {} }
      const { file } = await exportFile(source.transfer, accountId, { format: 'vcard', ids }, context)
      return new File([file], fileName(name), { type: 'text/vcard' })
    })
  }, [source, accountId, id, kind, name, clock, run])

  const download = (card: File) => {
    downloadBlob(card.name, card)
    onClose()
  }
  const shareByMail = (card: File) =>
    share(async () => {
      // Without a confirmed result the dialog stays open, so another way of sharing can still be
      // chosen.
      if (await compose?.(card, `Contact card: ${name}`, `${name}'s contact card is attached.`)) onClose()
    }, '')
  const shareToApp = async (card: File) => {
    // Canceling rejects with an AbortError, which is swallowed so that it doesn't count as a
    // failure. Other reasons are replaced by a message that points to the download.
    const isShared = await share(
      () =>
        navigator.share({ files: [card], title: name }).catch((reason) => {
          // The user has canceled.
          if (!(reason instanceof DOMException && reason.name === 'AbortError'))
            throw new Error('Could not open device sharing. You can download the vCard.')
        }),
      '',
    )
    if (isShared) onClose()
  }
  return (
    <Dialog
      title="Share contact"
      closeLabel="Close contact sharing"
      busy={busy}
      onClose={onClose}
      footer={
        file ? (
          <>
            <button type="button" disabled={busy} onClick={() => download(file)}>
              <Icon name="download" />
              Download vCard
            </button>
            {compose && (
              <button type="button" disabled={busy} onClick={() => shareByMail(file)}>
                <Icon name="mail" />
                Share by email
              </button>
            )}
            {navigator.canShare?.({ files: [file] }) && (
              <button type="button" className="primary" disabled={busy} onClick={() => shareToApp(file)}>
                <Icon name="share-2" />
                Share to an app
              </button>
            )}
          </>
        ) : (
          loadError && (
            <button type="button" onClick={retry}>
              Try again
            </button>
          )
        )
      }
    >
      <p>
        <strong>{name}</strong>
      </p>
      {!file && !loadError && <StatusLine busy>Preparing contact card…</StatusLine>}
      {(error || loadError) && <Alert>{error || NOT_PREPARED}</Alert>}
    </Dialog>
  )
}

/** A valid file name on all operating systems. */
function fileName(name: string): string {
  // "Ann/Bob?" becomes "Ann Bob " and, once trimmed, "Ann Bob.vcf". A name of forbidden characters
  // alone ends up empty and gives "Contact.vcf".
  const safeName = name
    .replace(/[<>:"/\\|?*\p{Cc}]/gu, ' ')
    .trim()
    .slice(0, 120)
  return `${safeName || 'Contact'}.vcf`
}
