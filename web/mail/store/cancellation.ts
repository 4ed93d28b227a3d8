/*
 * Builds the action that is offered when messages could not be changed because their delivery is
 * scheduled. Running it looks up each message in the list of pending deliveries of its own
 * account, cancels them one after another, and then reports a warning or the success. The account
 * is reloaded at the end in any case.
 */
import type { ScheduledItem } from '../../../shared/mail/drafts.ts'
import { ApiError } from '../../api/request.ts'
import type { LiveSource } from '../../api/source.ts'
import type { Fix } from '../../workspace/notices.ts'
import type { Outcome } from './change-queue.ts'
import type { StoreCore } from './core.ts'

const CANCELED = 'Delivery canceled. The message is back in Drafts.'
const NOT_OURS = 'This message cannot be canceled here. Use the client that scheduled it.'

/**
 * Offers to cancel the delivery of scheduled messages instead of moving them: they would be sent from the trash, too.
 */
export function cancellation(core: StoreCore, outcomes: Outcome[]): Fix | null {
  // Other failures are ignored here. If none is about a scheduled delivery, the error is shown
  // without an action.
  const scheduled = outcomes.filter(({ error }) => error instanceof ApiError && error.code === 'SEND_SCHEDULED')
  if (scheduled.length === 0) return null
  const ids = scheduled.map(({ message }) => message.id)
  return {
    label: scheduled.length > 1 ? 'Cancel deliveries' : 'Cancel delivery',
    run: () => void core.workspace.change('scheduled', () => cancelAll(core, ids)).catch(() => {}),
  }
}

async function cancelAll(core: StoreCore, ids: string[]): Promise<void> {
  const { source, workspace } = core
  if (source.mode !== 'live') return
  let warning: string | undefined
  try {
    // The first failure ends the loop, but earlier cancellations remain in effect. That is why the
    // reload is in `finally`.
    for (const id of ids) {
      const owner = source.unified?.owner(id) ?? { source, id }
      // Keeps an earlier warning if a later message is canceled without one. With several
      // warnings, the last one is shown.
      warning = (await cancel(owner.source, owner.id)) ?? warning
    }
    if (warning) workspace.notices.warn({ text: warning })
    else workspace.notices.notify(CANCELED)
  } finally {
    workspace.account.reload()
  }
}

/** Returns the warning, if the message did not become a draft again. */
async function cancel(source: LiveSource, emailId: string): Promise<string | undefined> {
  // The empty object makes a message that was not found fail with the same error as an incomplete
  // item.
  const { id, draftId, sendAt } = (await scheduledItem(source, emailId)) ?? {}
  if (!id || !draftId || !sendAt || !source.cancelScheduled) throw new Error(NOT_OURS)
  return (await source.cancelScheduled({ id, emailId, draftId, sendAt })).warning
}

async function scheduledItem(source: LiveSource, emailId: string): Promise<ScheduledItem | undefined> {
  let position: { position: number; queryState: string } | undefined
  for (;;) {
    const page = await source.scheduled?.({ status: 'pending', ...position })
    const item = page?.items.find((scheduled) => scheduled.emailId === emailId)
    // Stops at the match, after the last page, or if the source has no list of deliveries. In the
    // last two cases, the result is undefined.
    if (item || !page || page.nextPosition === null) return item
    position = { position: page.nextPosition, queryState: page.queryState }
  }
}
