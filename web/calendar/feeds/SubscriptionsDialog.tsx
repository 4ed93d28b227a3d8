/*
 * Shows the subscribed calendars of one account as a list, or a form in place of the list while
 * one of them is being edited. Saving and removing both go through `send`, which puts the list
 * returned by the server into the same state that the first load filled. Each change carries the
 * revision that the user saw, so the shown list has to be current. Refreshing contacts one feed
 * without changing the list. A single `busy` flag disables the buttons during each of these tasks,
 * and a pending removal blocks all other changes until it is confirmed or dropped.
 */
import { type CSSProperties, useEffect, useId, useState } from 'react'
import type { FeedAction, FeedSubscription, FeedSubscriptionList } from '../../../shared/calendar/calendar-feeds.ts'
import { localTimeZone } from '../../lib/local-date-time.ts'
import { Alert } from '../../ui/Alert.tsx'
import { Confirmation } from '../../ui/Confirmation.tsx'
import { Dialog } from '../../ui/Dialog.tsx'
import { DiscardConfirmation } from '../../ui/DiscardConfirmation.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useForm } from '../../ui/use-form.ts'
import { useLatestRequest } from '../../ui/use-latest-request.ts'
import { useTask } from '../../ui/use-task.ts'
import { newFeedRecord } from '../virtual-calendars.ts'
import type { Feeds } from './feed-queue.ts'
import { SubscriptionForm } from './SubscriptionForm.tsx'
import './subscriptions.css'

interface SubscriptionsDialogProps {
  api: Feeds
  account: string
  onClose(): void
  /** Called when the calendars have to be reloaded. */
  onChanged(): void
}

/**
 * Only disables the button for adding. With 10 subscriptions, the existing ones can still be
 * edited, refreshed and removed.
 */
const MAX_SUBSCRIPTIONS = 10
const DAY_MS = 86_400_000
const DISCARD = { question: 'Discard these edits?', discard: 'Discard edits' }

/** Adds, changes, refreshes and removes the subscribed calendars of an account. */
export function SubscriptionsDialog({ api, account, onClose, onChanged }: SubscriptionsDialogProps) {
  const request = useLatestRequest<FeedSubscriptionList>('Subscriptions could not load.')
  const { data: subscriptions, run: load } = request
  const form = useForm<FeedSubscription>(newFeedRecord)
  const [isEditing, setIsEditing] = useState(false)
  // Undefined unless a removal waits for confirmation. It is kept here rather than in the row
  // because it disables the buttons of all rows.
  const [feedToRemove, setFeedToRemove] = useState<FeedSubscription>()
  const [status, setStatus] = useState('')
  // `target` is compared with the id that `refresh` passes to `run`, so only the row being
  // refreshed is marked as busy. `send` passes no id.
  const { busy, target, error, run, setError } = useTask()
  // Connects the submit button in the dialog's footer to the form, which is rendered elsewhere in
  // the dialog.
  const formId = useId()
  useEffect(() => {
    load((signal) => api.list(account, signal))
  }, [api, account, load])

  // Serves new and existing subscriptions alike: "Add subscription" passes an empty record. Old
  // messages are cleared so that they don't seem to belong to this edit.
  const edit = (feed: FeedSubscription) => {
    form.reset(feed)
    setStatus('')
    setError('')
    setIsEditing(true)
  }
  // Returns to the list without a question, unlike `close`. The values left in the form don't
  // matter, because `edit` resets it before it is shown again.
  const stopEditing = () => {
    form.keepEditing()
    setIsEditing(false)
    setError('')
  }
  // Runs when the user retries after an error. The form and the pending removal have to go,
  // because they hold a feed from the old list, and its revision may no longer match the reloaded
  // one.
  const reload = () => {
    stopEditing()
    setFeedToRemove(undefined)
    load((signal) => api.list(account, signal))
  }
  // After a failure, the form or the confirmation stays open, so that nothing typed is lost and
  // the user can try again. The calendars are reloaded only after a success.
  const send = async (action: FeedAction) => {
    setStatus('')
    const isSent = await run(async () => {
      const list = await api.save(account, action)
      // The response to the save is already the new list. Passing it through `load` shows it
      // without a second request.
      await load(async () => list)
    }, 'The subscription could not be saved.')
    if (!isSent) return
    setIsEditing(false)
    setFeedToRemove(undefined)
    onChanged()
  }
  const save = () => {
    // The id and revision are sent beside the feed, not inside it. A revision of 0 becomes null,
    // while 3 stays 3.
    const { id, revision, ...feed } = form.values
    return send({ kind: 'save', id, expectedRevision: revision || null, feed })
  }
  // Leaves the list alone, and reports success only if the host delivered current events.
  const refresh = async ({ id, revision, name }: FeedSubscription) => {
    setStatus('')
    const isRefreshed = await run(
      async () => {
        // Covers 97 days around now: the past week and the next 90 days.
        const range = { from: Date.now() - 7 * DAY_MS, to: Date.now() + 90 * DAY_MS, timeZone: localTimeZone() }
        const events = await api.events(account, { id, revision, force: true, range })
        // Comes before the check for stale events, so the calendar is reloaded even if the host
        // failed.
        onChanged()
        // A stale response arrives without an error. Throwing makes the task fail, so the status
        // below doesn't claim that the calendar is up to date.
        if ('stale' in events && events.stale)
          throw new Error('This calendar could not refresh. Its last saved events have been kept.')
      },
      'The calendar could not refresh.',
      id,
    )
    if (isRefreshed) setStatus(`${name} is up to date.`)
  }
  const close = () => form.leave(onClose, DISCARD, isEditing)
  // Both kinds of error share one alert. That of the last task wins over that of loading the list.
  const errorText = error || request.error
  // Also empty before the list has loaded, so the note about having no subscriptions additionally
  // depends on `subscriptions`.
  const feeds = subscriptions?.items ?? []

  return (
    <Dialog
      className="subscriptions-dialog"
      area="CALENDAR"
      title="Subscriptions"
      closeLabel="Close subscriptions"
      busy={busy}
      hasUnsavedWork={isEditing && form.changed}
      onClose={close}
      footer={
        isEditing ? (
          <>
            <DiscardConfirmation form={form} disabled={busy} />
            <button type="button" disabled={busy} onClick={stopEditing}>
              Cancel
            </button>
            <button type="submit" form={formId} className="primary" aria-busy={busy} disabled={busy}>
              {busy ? 'Saving…' : 'Save subscription'}
            </button>
          </>
        ) : (
          <button type="button" disabled={busy} onClick={close}>
            Done
          </button>
        )
      }
    >
      <p>
        Follow holidays, schedules and other calendars. Their events stay read-only and refresh while your calendar is
        open.
      </p>
      {request.busy && !subscriptions && <StatusLine busy>Loading subscriptions...</StatusLine>}
      {isEditing ? (
        <SubscriptionForm id={formId} form={form} disabled={busy} onSubmit={save} />
      ) : (
        subscriptions && (
          <>
            {feeds.length === 0 && <p className="subscriptions-empty">No subscribed calendars yet.</p>}
            <ul className="subscriptions">
              {feeds.map((feed) => (
                <Subscription
                  key={feed.id}
                  feed={feed}
                  busy={busy}
                  refreshing={busy && target === feed.id}
                  removing={feedToRemove}
                  onRefresh={() => refresh(feed)}
                  onEdit={() => edit(feed)}
                  onAskToRemove={setFeedToRemove}
                  onRemove={() => send({ kind: 'delete', id: feed.id, expectedRevision: feed.revision })}
                />
              ))}
            </ul>
            <button
              type="button"
              className="button"
              disabled={busy || feedToRemove !== undefined || feeds.length >= MAX_SUBSCRIPTIONS}
              onClick={() => edit(newFeedRecord())}
            >
              Add subscription
            </button>
          </>
        )
      )}
      {errorText && (
        <Alert retryLabel="Reload and discard edits" disabled={busy} onRetry={reload}>
          {errorText}
        </Alert>
      )}
      <StatusLine>{status}</StatusLine>
      <p className="note">
        Saved privately for this account on this Tavro installation. Subscription addresses can contain private access
        tokens.
      </p>
    </Dialog>
  )
}

interface SubscriptionProps {
  feed: FeedSubscription
  busy: boolean
  refreshing: boolean
  /** The subscription whose removal the user has to confirm. Until then, no other can be changed. */
  removing?: FeedSubscription
  onRefresh(): void
  onEdit(): void
  /**
   * Called without a feed, it withdraws the question.
   */
  onAskToRemove(feed?: FeedSubscription): void
  onRemove(): void
}

/**
 * While any removal is pending, the three buttons of every row are disabled, but only the row with
 * the matching id shows the question. The buttons in the question depend on `busy` alone, or else
 * it could never be answered.
 */
function Subscription(props: SubscriptionProps) {
  const { feed, busy, refreshing, removing, onRefresh, onEdit, onAskToRemove, onRemove } = props
  const disabled = busy || removing !== undefined
  return (
    <li style={{ '--calendar-color': feed.color } as CSSProperties}>
      <strong>{feed.name}</strong>
      <small>
        {feedHostLabel(feed.url)} · {feed.visible ? 'Shown' : 'Hidden'}
      </small>
      <div className="button-row">
        <button
          type="button"
          aria-description={feed.name}
          disabled={disabled}
          aria-busy={refreshing}
          onClick={onRefresh}
        >
          Refresh
        </button>
        <button type="button" aria-description={feed.name} disabled={disabled} onClick={onEdit}>
          Edit
        </button>
        <button type="button" aria-description={feed.name} disabled={disabled} onClick={() => onAskToRemove(feed)}>
          Remove
        </button>
      </div>
      {removing?.id === feed.id && (
        <Confirmation
          label="Remove subscription"
          question={`Remove “${feed.name}” and its saved events? Your own calendars will stay unchanged.`}
        >
          <button type="button" disabled={busy} onClick={() => onAskToRemove()}>
            Keep subscription
          </button>
          <button type="button" className="danger" disabled={busy} onClick={onRemove}>
            Remove subscription
          </button>
        </Confirmation>
      )}
    </li>
  )
}

/** Shows only the host, because the rest of the address may be secret. */
function feedHostLabel(address: string): string {
  // `URL.parse` returns null for an invalid address instead of throwing, so a malformed one gets
  // the general label and can't break the list.
  return URL.parse(address.replace(/^webcal/i, 'https'))?.hostname || 'Calendar feed'
}
