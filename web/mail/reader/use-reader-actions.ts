/*
 * Turns the state of the mail store into labels, disabled states and handlers for the reader's
 * buttons. Moving, flagging, organizing and tagging look at the checked messages first and use the
 * open one only if none is checked. Replies depend on the open message alone.
 */
import type { BulkKind } from '../store/record.ts'
import { useMail } from '../use-mail.ts'

export interface ReaderAction {
  label: string
  disabled: boolean
  pressed?: boolean
  run(): void
}

/** What the reader's buttons do: to the checked messages when there are any, else to the open one. */
export function useReaderActions(): Record<'trash' | 'archive' | 'read' | 'star', ReaderAction> {
  const mail = useMail()
  const { message, actionBusy, canRoleMove, permittedFlag, bulkReadKind, bulkStarKind } = mail
  const checked = mail.checkedRows.length
  if (checked) {
    // The same kind goes to the check and to the action, so a button is enabled for exactly what
    // it runs.
    const bulk = (kind: BulkKind, label: string): ReaderAction => ({
      label,
      disabled: !mail.canBulk(kind),
      run: () => mail.bulkAction(kind),
    })
    // Label and action come from the same kind: with 3 checked messages and the kind "read", the
    // label is "Mark 3 selected read".
    return {
      trash: bulk('trash', `Move ${checked} selected to Trash`),
      archive: bulk('archive', `Archive ${checked} selected`),
      read: bulk(bulkReadKind, `Mark ${checked} selected ${bulkReadKind}`),
      star: {
        ...bulk(bulkStarKind, `${bulkStarKind === 'star' ? 'Star' : 'Unstar'} ${checked} selected`),
        pressed: bulkStarKind === 'unstar',
      },
    }
  }

  // Common to all four buttons: a message is open and no action is running. Each button adds its
  // own permission.
  const allowed = message !== undefined && !actionBusy
  return {
    trash: {
      label: 'Move to Trash',
      disabled: !allowed || !canRoleMove('trash'),
      run: () => mail.moveToRole('trash'),
    },
    archive: {
      label: 'Archive',
      disabled: !allowed || !canRoleMove('archive'),
      run: () => mail.moveToRole('archive'),
    },
    read: {
      label: message?.unread ? 'Mark read' : 'Mark unread',
      disabled: !allowed || !permittedFlag(message, '$seen'),
      // An unread message has `unread` true, so `$seen` is set. For a read one it is false, and
      // the flag is removed.
      run: () => message && mail.setFlag('$seen', message.unread),
    },
    star: {
      label: message?.star ? 'Unstar message' : 'Star message',
      disabled: !allowed || !permittedFlag(message, '$flagged'),
      pressed: message?.star ?? false,
      run: () => message && mail.setFlag('$flagged', !message.star),
    },
  }
}

export type OrganizeMode = 'move' | 'label'

/** Choosing other folders or labels: the words, and why it cannot be done now. */
export function useOrganizing() {
  const mail = useMail()
  const { message, actionBusy } = mail
  const checked = mail.checkedRows.length
  if (checked) {
    const titles = { move: `Move ${checked} selected`, label: `Label ${checked} selected` }
    // The reason replaces only the titles. The labels still tell how many messages are selected.
    const blocked = mail.bulkOrganizeBlocked
    return {
      disabled: actionBusy || !mail.canBulkOrganize,
      labels: titles,
      titles: blocked ? { move: blocked, label: blocked } : titles,
    }
  }
  // Either property makes it a draft. Without a message this is undefined, and the check for
  // `message` below disables the action.
  const draft = message?.isDraft || message?.editableDraft
  return {
    disabled: actionBusy || !mail.organizationEnabled || !message || draft === true,
    labels: { move: 'Move message', label: 'Labels' },
    titles: { move: 'Move', label: 'Labels' },
  }
}

export function useTagging(): ReaderAction {
  const { message, actionBusy, checkedRows, canTag, editTags, openBulkTags } = useMail()
  if (checkedRows.length) {
    // One checked message that can be tagged is enough to enable the button.
    const disabled = actionBusy || !checkedRows.some(canTag)
    return { label: `Tag ${checkedRows.length} selected`, disabled, run: openBulkTags }
  }
  const disabled = actionBusy || !message || !canTag(message)
  return { label: 'Tags', disabled, run: () => editTags(message?.id) }
}

/** Answering the open message. In the sample mailbox that is always possible, as nothing is sent. */
export function useReplies() {
  const respond = useMail((mail) => mail.respond)
  // Outside a live mailbox `replyEnabled` is ignored, but a missing message, a draft or a running
  // action still disables replies.
  const enabled = useMail(({ live, replyEnabled, message, actionBusy }) => {
    return (replyEnabled || !live) && message !== undefined && !message.isDraft && !actionBusy
  })
  return { respond, enabled }
}
