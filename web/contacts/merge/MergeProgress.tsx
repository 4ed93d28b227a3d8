/*
 * Renders a merge that the server already knows, from its phase heading and step list down to the
 * buttons that move it on. `MergeProgress` takes the merge from its props and `uncertain` from the
 * store of the run, while `options` decides which of the continuing actions appear. Removing
 * duplicates and ending or forgetting a merge need a further deliberate step, whose state lives in
 * the small components below and is lost when they unmount. Each button calls `MergeRun`, which
 * does the requests and updates the state.
 */
import { useState } from 'react'
import type { MergePhase, MergeStepView, MergeView } from '../../../shared/contacts/contact-merges.ts'
import { useStore } from '../../lib/use-store.ts'
import { Confirmation } from '../../ui/Confirmation.tsx'
import { CheckField } from '../../ui/Field.tsx'
import { contactSubtitle } from '../contacts-view.ts'
import { MERGE_PHASE_LABELS } from './merge-phases.ts'
import type { MergeRun, mergeOptions } from './merge-run.ts'

interface MergeProgressProps {
  run: MergeRun
  merge: MergeView
  options: ReturnType<typeof mergeOptions>
  busy: boolean
}

/**
 * The `Record` type makes the compiler demand a label for each status, so a status added to
 * `MergeStepView` can't be shown without text.
 */
const STATUS_LABELS: Record<MergeStepView['status'], string> = {
  confirmed: 'Confirmed',
  unconfirmed: 'Not confirmed',
  rejected: 'Stopped',
  waiting: 'Waiting',
}

/** Shows the steps of a merge and the available actions. */
export function MergeProgress({ run, merge, options, busy }: MergeProgressProps) {
  // Set after a write has thrown. The request may have reached the server all the same, so `merge`
  // can be older than what the server has stored.
  const uncertain = useStore(run, (state) => state.uncertain)
  const { id, phase, keeperId, contacts, steps, notice } = merge
  // Gives undefined for an id that isn't one of the merged contacts, such as that of a related
  // record. The callers supply the fallback text.
  const nameOf = (contactId: string) => contacts.find((contact) => contact.id === contactId)?.name
  // The order of the checks matters, because the keeper can occur in more than one step. If `a` is
  // kept, an update of `a`, an update of `g`, another update of `a` and a destroy of `b` read
  // "Save combined contact", "Update related record", "Add to the address book of the duplicate"
  // and "Remove duplicate".
  const stepText = ({ id, kind }: MergeStepView, index: number) => {
    if (kind === 'destroy') return 'Remove duplicate'
    if (index === 0) return 'Save combined contact'
    return id === keeperId ? 'Add to the address book of the duplicate' : 'Update related record'
  }
  return (
    <>
      <h3 aria-live="polite">{MERGE_PHASE_LABELS[phase]}</h3>
      <p>
        Keep {nameOf(keeperId) ?? 'the combined contact'}. {contacts.length} original contacts saved for recovery.
      </p>
      {notice && <p>{notice}</p>}
      <ol className="merge-steps">
        {steps.map((step, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the steps of a merge never change
          <li key={index} data-status={step.status}>
            <span>
              {stepText(step, index)}: {step.name || (nameOf(step.id) ?? 'Related contact')}
            </span>
            <small>{STATUS_LABELS[step.status]}</small>
          </li>
        ))}
      </ol>
      {(uncertain || (phase === 'pending' && !notice)) && (
        <p>
          Check status before continuing. An unconfirmed request is never sent again automatically. Keep the backup if
          the server cannot confirm it.
        </p>
      )}
      {phase === 'blocked' && (
        <p>
          The merge stopped. Download the originals and inspect the contacts before starting a fresh review. Ending this
          merge does not undo confirmed changes.
        </p>
      )}
      {phase === 'complete' && <p>The combined contact, related records and duplicate removal are confirmed.</p>}
      <div className="button-row">
        <button type="button" disabled={busy} onClick={() => run.check(id)}>
          Check status
        </button>
        <button type="button" disabled={busy} onClick={run.download}>
          Download original records
        </button>
        {options.continue && (
          <button type="button" className="primary" disabled={busy} onClick={run.continue}>
            Continue contact updates
          </button>
        )}
        {options.reviewRemoval && (
          <button type="button" className="primary" disabled={busy} onClick={run.reviewRemoval}>
            Review duplicate removal
          </button>
        )}
      </div>
      {options.remove && <Removal run={run} busy={busy} />}
      <HistoryActions key={`${options.forget}`} run={run} phase={phase} options={options} busy={busy} />
    </>
  )
}

/**
 * Rendered only while `options.remove` is true, which needs a `removal` in the state of the run.
 * Clearing `removal` unmounts the card together with its tick, so a later review starts
 * unapproved.
 */
function Removal({ run, busy }: { run: MergeRun; busy: boolean }) {
  const removal = useStore(run, (state) => state.removal)
  // Stays in this card and isn't passed to `run.remove`. The `disabled` state of the button is
  // where the tick takes effect.
  const [isApproved, setIsApproved] = useState(false)
  // Lets a render without `removal` succeed, with a count of 0 and an empty list.
  const contacts = removal?.contacts ?? []
  return (
    <section className="card" aria-label="Duplicate removal review">
      <div role="alert">
        <h3>
          Remove {contacts.length} duplicate {contacts.length === 1 ? 'contact' : 'contacts'}?
        </h3>
      </div>
      <p>
        The combined contact and visible references have been checked. These original contacts will be permanently
        deleted from the server. A recovery copy remains in merge history.
      </p>
      <ul>
        {contacts.map((contact) => (
          <li key={contact.id}>{[contact.name, contactSubtitle(contact)].filter(Boolean).join(' · ')}</li>
        ))}
      </ul>
      <CheckField
        label="I reviewed these contacts and approve permanent duplicate removal."
        disabled={busy}
        checked={isApproved}
        onChange={(event) => setIsApproved(event.target.checked)}
      />
      <div className="button-row">
        <button type="button" disabled={busy} onClick={() => run.set({ removal: undefined })}>
          Keep duplicates for now
        </button>
        <button type="button" className="danger" disabled={busy || !isApproved} onClick={run.remove}>
          Remove reviewed duplicates
        </button>
      </div>
    </section>
  )
}

/**
 * Takes the phase instead of the whole merge, because only the wording of the question depends on
 * it.
 */
interface HistoryActionsProps extends Omit<MergeProgressProps, 'merge'> {
  phase: MergePhase
}

/**
 * Serves both ending an unfinished merge and deleting a finished one. `mergeOptions` can't allow
 * both, since `forget` needs a finished phase and `abandon` excludes it. The parent uses
 * `options.forget` as key: when a merge goes from `blocked` to `abandoned`, the key changes from
 * "false" to "true" and the component starts anew, so an open question about ending can't turn
 * into one about deleting.
 */
function HistoryActions({ run, phase, options, busy }: HistoryActionsProps) {
  const [isConfirming, setIsConfirming] = useState(false)
  // Has to follow `useState`, because React expects the same hooks in each render, even if nothing
  // is shown.
  if (!options.abandon && !options.forget) return null
  if (!isConfirming) {
    return (
      <button type="button" className="link" disabled={busy} onClick={() => setIsConfirming(true)}>
        {options.forget ? 'Remove merge history' : 'End this merge and retain backup'}
      </button>
    )
  }
  // A failed request also ends up here and closes the question, because the run records the
  // failure in its state and its promise still resolves.
  const confirm = async () => {
    await (options.forget ? run.forget() : run.abandon())
    setIsConfirming(false)
  }
  // A merge can be ended in the `pending` phase, when the result of the last write is still open.
  // Only then does the question mention that this request may take effect later.
  return (
    <Confirmation
      label="Confirm history action"
      question={
        options.forget
          ? 'Remove history and recovery copies? This permanently removes the saved original records and status history. It does not change contacts on the server. Download the original records first if you need a recovery copy.'
          : `End this merge? Confirmed changes remain on the server. No more steps will run. The originals stay in merge history.${phase === 'pending' ? ' The unconfirmed request may still take effect if nothing else has changed. It does only what you approved.' : ''}`
      }
    >
      <button type="button" disabled={busy} onClick={() => setIsConfirming(false)}>
        Cancel
      </button>
      <button type="button" className="danger" disabled={busy} onClick={confirm}>
        {options.forget ? 'Permanently remove history' : 'End merge'}
      </button>
    </Confirmation>
  )
}
