/*
 * Loads who has access to an item and leads through one change: choose a person, edit and confirm
 * the rights, save, and load the list again. `choice` decides whether the list or the form is
 * visible. An action carries the revision of the loaded detail, and `write` holds on to one whose
 * outcome is unknown. Until that is settled, the list and the form are locked, as they are while
 * something loads or saves and after a rejection.
 */
import { useEffect, useId, useState } from 'react'
import type {
  ShareAction,
  ShareDetail,
  SharePerson,
  ShareResult,
  ShareRights,
} from '../../../shared/accounts/sharing.ts'
import { hasErrorCode, UnconfirmedWrite } from '../../api/unconfirmed-write.ts'
import { Alert } from '../Alert.tsx'
import { Dialog } from '../Dialog.tsx'
import { Form } from '../Form.tsx'
import { StatusLine } from '../StatusLine.tsx'
import { useLatestRequest } from '../use-latest-request.ts'
import { useTask } from '../use-task.ts'
import { AccessForm } from './AccessForm.tsx'
import { PeopleList } from './PeopleList.tsx'
import type { SharingKind, SharingSource } from './sharing-kind.ts'
import './sharing.css'

interface SharingDialogProps {
  kind: SharingKind
  source: SharingSource
  id: string
  accountLabel?: string
  onClose(): void
  onSaved(): void
}

/** A person whose access is being changed. If `rights` is null, it is removed. */
export interface AccessChoice {
  person: SharePerson
  rights: ShareRights | null
}

/** Shares a folder, an address book or a file. The access of one person is changed at a time. */
export function SharingDialog({ kind, source, id, accountLabel, onClose, onSaved }: SharingDialogProps) {
  const list = useLatestRequest<ShareDetail>('Sharing could not load.')
  const [choice, setChoice] = useState<AccessChoice | null>(null)
  const [confirmed, setConfirmed] = useState(false)
  // Created once by the initializer, since a new object on each render would forget the
  // unconfirmed action. The codes of the kind tell after which errors a new review is needed
  // instead of a retry.
  const [write] = useState(() => new UnconfirmedWrite<ShareAction, ShareResult>(hasErrorCode(kind.reviewCodes)))
  /** The version that the server rejected a change for. It has to be loaded again. */
  const [rejectedDetail, setRejectedDetail] = useState<ShareDetail>()
  const { busy: saving, error, run, setError } = useTask()
  const { data: detail, busy: loading } = list
  const formId = useId()
  /** The action was sent, but its outcome is unknown. Only sending the same action again can confirm it. */
  const isUnconfirmed = write.request !== undefined
  // Compares the objects, not their revisions. A newly loaded detail is another object, so it ends
  // the rejection without a reset of `rejectedDetail`.
  const isOutdated = list.error !== '' || (detail !== undefined && detail === rejectedDetail)

  // Drops the choice first, as its rights were based on the detail that is being replaced.
  // `choose` is declared further down, which works because this only runs after the render has
  // reached it.
  const load = () => {
    choose(null)
    list.run((signal) => source.load(id, signal))
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: the shared item never changes while the dialog is open
  useEffect(load, [])

  // Also runs for each edited right, so a confirmation only applies to exactly the rights that
  // were visible when it was given.
  const choose = (next: AccessChoice | null) => {
    setChoice(next)
    setConfirmed(false)
    setError('')
  }
  const submit = async () => {
    if (!detail || !choice) return
    const { person, rights } = choice
    // Null rights are sent as they are and stand for a removal.
    const action = { id, revision: detail.revision, principalId: person.id, rights }
    const saved = await run(
      () => write.send(action, (currentAction) => source.save(currentAction)),
      'The sharing change could not be confirmed.',
    )
    if (!saved) {
      // The outcome is unknown. Detail, choice and confirmation stay as they are, so a retry
      // builds the same action from them.
      if (write.request) return
      // No request is pending, so the change counts as rejected. Marking the detail locks the form
      // and offers to load it again.
      setRejectedDetail(detail)
      setConfirmed(false)
      return
    }
    onSaved()
    // Returns to the list of people and fetches the current revision for the next change.
    load()
  }

  // Locks the list and the form, but not the submit button. That has its own condition without
  // `isUnconfirmed`, because a retry must remain possible while the choice can't be edited.
  const isLocked = loading || saving || isOutdated || isUnconfirmed
  // A removal has no rights to check, so `choice?.rights` is null and `??` turns that into an
  // empty text. Without this, the comparison with '' would disable the button for removals.
  const problem = (detail && choice?.rights && kind.problem?.(detail, choice.rights)) ?? ''
  const submitLabel = choice?.rights ? 'Save access' : 'Remove access'
  return (
    <Dialog
      area={kind.area}
      title={kind.title}
      closeLabel="Close sharing"
      className="sharing-dialog"
      busy={saving}
      hasUnsavedWork={saving}
      onClose={onClose}
      footer={
        <>
          <button type="button" disabled={saving} onClick={onClose}>
            Close
          </button>
          {choice && (
            <button
              type="submit"
              form={formId}
              className="primary"
              aria-busy={saving}
              disabled={saving || loading || isOutdated || problem !== ''}
            >
              {saving ? 'Saving...' : isUnconfirmed ? 'Retry same action' : submitLabel}
            </button>
          )}
        </>
      }
    >
      {loading && <StatusLine busy>Loading access...</StatusLine>}
      {detail && (
        <>
          <dl className="sharing-thing">
            {accountLabel && (
              <div>
                <dt>Account</dt>
                <dd>{accountLabel}</dd>
              </div>
            )}
            <div>
              <dt>{kind.itemLabel}</dt>
              <dd>{detail.name}</dd>
            </div>
          </dl>
          <p>{kind.explanation}</p>
          {kind.notes?.(detail).map((note) => (
            <p key={note}>{note}</p>
          ))}
          {choice ? (
            <Form id={formId} onSubmit={submit}>
              <AccessForm
                kind={kind}
                detail={detail}
                choice={choice}
                confirmed={confirmed}
                disabled={isLocked}
                onChange={choose}
                onConfirm={setConfirmed}
              />
            </Form>
          ) : (
            <PeopleList kind={kind} source={source} detail={detail} disabled={isLocked} onChoose={choose} />
          )}
        </>
      )}
      {problem && <Alert>{problem}</Alert>}
      {(error || list.error) && (
        <Alert
          action={
            isOutdated && (
              <button type="button" disabled={saving} onClick={load}>
                Refresh and review
              </button>
            )
          }
        >
          {error || list.error}
        </Alert>
      )}
      {isUnconfirmed && !saving && <p className="note">{kind.retryNote ?? RETRY_NOTE}</p>}
    </Dialog>
  )
}

/**
 * The default for kinds without a `retryNote`. It can be declared below the component, which only
 * reads it when it renders.
 */
const RETRY_NOTE =
  'Retry checks whether these exact permissions were saved. If access changed elsewhere, a new review is required.'
