/*
 * Searches existing mail for the message of an unconfirmed import and has the API verify the one
 * the user picks. An empty search runs on opening; later searches and page changes go through the
 * same `load` function, which stores the answer together with its query and page path.
 * Verification is a separate task, and its resolved receipt goes to `onResolved`. Closing the
 * dialog resolves nothing.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import type { ImportCandidate, ImportCandidates, ImportReceipt } from '../../../shared/mail/mail-transfer.ts'
import type { MailImportMembers } from '../../api/mail-import.ts'
import { formatDateTime } from '../../lib/local-date-time.ts'
import { Alert } from '../../ui/Alert.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { Field } from '../../ui/Field.tsx'
import { Form } from '../../ui/Form.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useLatestRequest } from '../../ui/use-latest-request.ts'
import { useTask } from '../../ui/use-task.ts'

interface ImportRecoveryDialogProps {
  api: MailImportMembers
  receipt: ImportReceipt
  /**
   * Receives the receipt returned by the API after a verification that was not aborted.
   */
  onResolved(receipt: ImportReceipt): void
  onClose(): void
}

interface Results {
  /**
   * The query that produced these results. Paging reuses it, so text typed but not yet submitted
   * can't mix two searches.
   */
  query: string
  /** The start positions of all pages up to the current one. */
  pages: number[]
  candidates: ImportCandidates
}

/** Lets the user find the message of an import whose result is unknown. */
export function ImportRecoveryDialog({ api, receipt, onResolved, onClose }: ImportRecoveryDialogProps) {
  // Both requests send the revision with the id, so they refer to this state of the receipt.
  const { id, revision } = receipt
  const [searchText, setSearchText] = useState('')
  const results = useLatestRequest<Results>('The messages could not load.')
  const verification = useTask()
  const { data: lastSearch } = results
  // Searching and verifying lock the same controls, so neither can be started from here while the
  // other runs.
  const busy = results.busy || verification.busy

  // Loads the page whose start position is last in `pages`. If page one reports a next position of
  // 25, "Next" loads `[0, 25]` and so asks for position 25. "Previous" drops the last entry, which
  // leads back to `[0]`.
  const load = (query: string, pages: number[]) => {
    const position = pages.at(-1) ?? 0
    // Later pages send the query state of the last answer, tying them to the same result list.
    // Position 0 sends none, so a new search, or going back to page one, starts afresh.
    const queryState = position ? lastSearch?.candidates.queryState : undefined
    void results.run(async (signal) => ({
      query,
      pages,
      candidates: await api.candidates({ id, revision, query, position, queryState }, signal),
    }))
  }
  // As an effect event, the first search needs no dependencies. Listing `load` instead would
  // repeat the search after each render, since the function is created anew each time.
  const loadAll = useEffectEvent(() => load('', [0]))
  useEffect(() => loadAll(), [])
  const verify = (emailId: string) =>
    verification.run(async (signal) => {
      const resolved = await api.resolve({ id, revision, emailId }, signal)
      // An aborted verification must not report a result, even if its answer still arrives.
      if (!signal.aborted) onResolved(resolved)
    }, 'The message could not be verified.')

  // Before the first answer, these defaults give an empty list on page one. The paging buttons
  // also need `lastSearch`, so they stay hidden until then.
  const { pages = [0] } = lastSearch ?? {}
  // A `nextPosition` of null means there is no further page. The check is against null, not for
  // truthiness.
  const { total = 0, items = [], nextPosition = null } = lastSearch?.candidates ?? {}
  // With two errors present, the one from verifying is shown.
  const error = verification.error || results.error
  return (
    <Dialog
      title="Find the imported message"
      closeLabel="Close import recovery"
      className="transfer-dialog"
      onClose={onClose}
      footer={
        <button type="button" onClick={onClose}>
          Keep unconfirmed
        </button>
      }
    >
      <p>
        <strong>{receipt.name}</strong>
        <br />
        {receipt.size.toLocaleString()} bytes · Result unconfirmed
      </p>
      <p>
        Search all folders for a message with the same size. Verify a result to confirm its full contents match your
        original file. Existing emails stay unchanged.
      </p>
      <Form className="transfer-search" onSubmit={() => load(searchText, [0])}>
        <Field label="Search existing mail">
          <input
            type="search"
            placeholder="Subject or sender"
            maxLength={200}
            disabled={busy}
            value={searchText}
            onChange={(event) => setSearchText(event.target.value)}
          />
        </Field>
        <button type="submit" disabled={busy}>
          Search
        </button>
      </Form>
      <StatusLine busy={busy}>
        {verification.busy
          ? 'Comparing the complete original message…'
          : results.busy
            ? 'Looking for messages…'
            : lastSearch &&
              `${total.toLocaleString()} possible ${total === 1 ? 'match' : 'matches'}. Matching size alone does not confirm an import.`}
      </StatusLine>
      {error && <Alert>{error}</Alert>}
      <ul className="transfer-list" aria-label="Possible matching messages">
        {items.map((item) => (
          <Candidate key={item.id} item={item} busy={busy} onVerify={() => void verify(item.id)} />
        ))}
      </ul>
      {(pages.length > 1 || nextPosition !== null) && lastSearch && (
        <div className="transfer-pages">
          <button
            type="button"
            disabled={busy || pages.length === 1}
            onClick={() => load(lastSearch.query, pages.slice(0, -1))}
          >
            Previous results
          </button>
          <span>Page {pages.length}</span>
          <button
            type="button"
            disabled={busy || nextPosition === null}
            onClick={() => nextPosition !== null && load(lastSearch.query, [...pages, nextPosition])}
          >
            Next results
          </button>
        </div>
      )}
      <p className="note">
        If no exact match is available, keep this attempt unconfirmed. Tavro will not import the file again
        automatically.
      </p>
    </Dialog>
  )
}

/**
 * Shows one possible match. The fallbacks use `||`, so an empty subject or sender gets the
 * placeholder too, not just a missing one.
 */
function Candidate({ item, busy, onVerify }: { item: ImportCandidate; busy: boolean; onVerify(): void }) {
  const { subject, from, receivedAt, folders } = item
  return (
    <li>
      <div className="transfer-entry">
        <strong>{subject || '(No subject)'}</strong>
        <small>{from || '(Unknown sender)'}</small>
        {receivedAt && <small>{formatDateTime(receivedAt)}</small>}
        <small>{folders.join(' · ')}</small>
      </div>
      <button type="button" className="link" disabled={busy} onClick={onVerify}>
        Verify this message
      </button>
    </li>
  )
}
