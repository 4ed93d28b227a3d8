/*
 * Shows where the tag definitions are kept and lets the user switch between the account and this
 * device. The catalog's mode decides the title and the buttons. Switching takes two steps: one
 * button opens a confirmation, and another runs the change as a task. Reloading first tells the
 * parent whether typed text is to be kept, then reloads the catalog.
 */
import { useState } from 'react'
import { Alert } from '../../ui/Alert.tsx'
import { Confirmation } from '../../ui/Confirmation.tsx'
import { useTask } from '../../ui/use-task.ts'
import { useMail } from '../use-mail.ts'
import type { AccountTags } from './use-tags.ts'

interface TagSyncPanelProps extends AccountTags {
  /** The list is being reloaded. What the user has typed is kept. */
  onReview(): void
  /** The list is being reloaded. What the user has typed is discarded. */
  onDiscard(): void
}

/**
 * An unavailable catalog has the same title as one being checked; the alert below the title tells
 * them apart.
 */
const TITLES = {
  synced: 'Synced across devices',
  local: 'Saved on this device',
  checking: 'Checking tag sync',
  unavailable: 'Checking tag sync',
}

/** Shows whether the account's tags are synced across devices, and turns that on or off. */
export function TagSyncPanel({ catalog, state, tags, onReview, onDiscard }: TagSyncPanelProps) {
  const mailBusy = useMail((mail) => mail.actionBusy)
  const [confirming, setConfirming] = useState(false)
  const { error, run, setError } = useTask()
  // Follows the hooks, so that they run in the same order whether or not sync is supported.
  if (!catalog.supported) return null

  const { mode, revision } = state
  const synced = mode === 'synced'
  const busy = state.busy || mailBusy
  // An open confirmation is closed too, because its question describes the list from before the
  // reload.
  const reload = () => {
    setConfirming(false)
    setError('')
    catalog.reload()
  }
  // The parent is told before the reload starts, so it knows what to do with typed text by the
  // time the list changes. The same order applies to discarding.
  const review = () => {
    onReview()
    reload()
  }
  const discard = () => {
    onDiscard()
    reload()
  }
  const change = async () => {
    // Sends the revision that was rendered along with the question, so the change refers to the
    // list that the user confirmed.
    const toggleSync = () => (synced ? catalog.disableSync(revision) : catalog.enableSync(tags, revision))
    // After a failure the confirmation stays open, so the user can try again while the alert shows
    // the error.
    if (await run(toggleSync, 'Tag sync could not change.')) setConfirming(false)
  }
  return (
    <section className="tag-sync" aria-label="Tag sync">
      <strong>{TITLES[mode]}</strong>
      <p>Names, colors and groups are private to your account. Message assignments stay on the mail server.</p>
      {mode === 'checking' && <p role="status">Loading tag definitions...</p>}
      {(state.error || error) && <Alert>{state.error || error}</Alert>}
      {confirming ? (
        <Confirmation
          label="Confirm tag sync"
          question={
            synced
              ? 'Remove the synced definitions from your account? This device keeps a local copy. Message tags are not removed.'
              : `Save these ${tags.length} tag definitions to your account? Other devices will use these names, colors and groups.`
          }
        >
          <button type="button" disabled={state.busy} onClick={() => setConfirming(false)}>
            Cancel
          </button>
          <button type="button" className="primary" disabled={state.busy || !catalog.isConfirmed} onClick={change}>
            {state.busy ? 'Saving...' : synced ? 'Keep locally and turn off sync' : 'Sync these tags'}
          </button>
        </Confirmation>
      ) : (
        <div className="button-row">
          {mode === 'unavailable' ? (
            <button type="button" disabled={state.busy} onClick={review}>
              Reload and review tags
            </button>
          ) : (
            <>
              {catalog.writable && (
                <button type="button" disabled={busy} onClick={() => setConfirming(true)}>
                  {synced ? 'Turn off tag sync' : 'Enable tag sync'}
                </button>
              )}
              <button type="button" className="quiet" disabled={busy} onClick={discard}>
                Reload and discard tag edits
              </button>
            </>
          )}
        </div>
      )}
    </section>
  )
}
