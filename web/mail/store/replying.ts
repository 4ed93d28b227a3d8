import type { MailMessage } from '../../api/message.ts'
import type { MailtoFields } from '../../safe-html/mailto.ts'
import { currentScope } from '../../workspace/account.ts'
import { readSampleTexts, writeSampleTexts } from '../../workspace/sample-texts.ts'
import type { QuickReply, ReplyMode } from '../../workspace/workspace-commands.ts'
import { clearQuickReplyDraft, latestQuickReplyDraft } from '../quick-replies.ts'
import type { StoreCore } from './core.ts'
import { closeReplacedDraft } from './load-mail.ts'
import { ownerSource } from './rights.ts'

const LISTING_DELAY_MS = 1000

/** After the composer has closed, looks for changes. An open draft is reloaded, because saving may have replaced it. */
export function refreshAfterWriting(core: StoreCore): void {
  const { navigation } = core.workspace
  let wasComposing = navigation.state.isComposing
  core.effect(
    () => [navigation.state.isComposing],
    (composing) => {
      const isClosed = wasComposing && !composing
      wasComposing = composing
      if (!isClosed) return
      const isDraft = core.state.opened?.isDraft
      closeReplacedDraft(core)
      if (isDraft) core.workspace.account.reload()
      else core.checkMail()
      // Some servers list a draft slightly after it was saved.
      return core.page.clock.after(LISTING_DELAY_MS, () => core.checkMail())
    },
  )
}

/** In the combined inbox, lets new messages be written in the account whose folder is open. */
export function announceOpenAccount(core: StoreCore): void {
  core.effect(
    () => [core.isShown ? core.state.mailboxes.find(({ id }) => id === core.state.folder)?.originKey : undefined],
    (openAccount) => core.workspace.navigation.set({ openAccount }),
  )
}

/**
 * Phones may close a page that is in the background, and a quick reply is only in memory. So the composer takes over
 * the text and saves it in Drafts, even if another message is open by now.
 */
export function saveQuickReplyBeforeSuspension(core: StoreCore): void {
  const { commands, environment, navigation } = core.workspace
  const save = () => {
    const draft = latestQuickReplyDraft(currentScope(core.source))
    if (!draft || core.isBusy || navigation.state.isComposing) return
    commands.state.reply?.({ mode: 'reply', message: draft.message, quick: continuedInComposer(draft) })
  }
  core.effect(
    () => [],
    () => environment.onSuspend(save),
  )
}

/** In the sample mailbox, opens an unfinished reply together with its message in Drafts. */
export function openSampleReply(core: StoreCore): void {
  core.effect(
    () => [core.state.selected, core.state.folder],
    (selected, folder) => {
      const hasReply = core.source.mode === 'demo' && folder === 'Drafts' && readSampleTexts().replies[selected ?? '']
      core.set({ replyOpen: Boolean(hasReply) })
    },
  )
}

/** Whether drafts can be written in the account of the open message. */
export function draftsEnabled(core: StoreCore): boolean {
  if (core.source.mode !== 'live') return false
  return core.opened?.origin?.draftsEnabled ?? core.writingOptions?.draftsEnabled === true
}

/** If only a folder is shared with the user, they reply from their own account. */
export function replyEnabled(core: StoreCore): boolean {
  const owner = ownerSource(core, core.opened)
  return draftsEnabled(core) || (owner.mode === 'live' && owner.ownAccount !== undefined)
}

/** Writes a message to a `mailto:` address in the open message. */
export function composeEmailLink(core: StoreCore, fields: MailtoFields): void {
  const { commands, notices } = core.workspace
  const { compose, composeFrom } = commands.state
  const message = core.opened
  if (!replyEnabled(core) || core.isBusy) notices.notify('Writing is unavailable for this mailbox.')
  else if (message) composeFrom?.(message.id, fields)
  else compose?.(fields)
}

/** Whether there is text in the field below the open message. */
export function hasUnsentReply({ source, state: { opened } }: StoreCore): boolean {
  return opened !== undefined && latestQuickReplyDraft(currentScope(source), opened) !== undefined
}

function continuedInComposer({ key, body }: { key: string; body: string }): QuickReply {
  return { body, send: false, onTaken: () => clearQuickReplyDraft(key) }
}

/**
 * Replies to the open message, or forwards it. A reply continues the text in the field below the message. Above the
 * keyboard of a phone, the "Reply" button is next to that text and looks as if it sent it.
 */
export function respond(core: StoreCore, mode: ReplyMode, quickReply?: QuickReply): void {
  const message = core.opened
  const isReply = mode === 'reply' || mode === 'reply-all'
  const draft = message && isReply ? latestQuickReplyDraft(currentScope(core.source), message) : undefined
  const quick = quickReply ?? (draft && continuedInComposer(draft))
  if (message && core.source.mode === 'demo') respondInSample(core, mode, message)
  if (!message || core.isBusy || !(message.isDraft ? mode === 'copy' && draftsEnabled(core) : replyEnabled(core)))
    return
  core.workspace.commands.state.reply?.({ mode, message, quick })
  core.set({ respondedTo: message.id })
}

/** Opens the selected draft. */
export function editDraft(core: StoreCore): void {
  const { selected, opened } = core.state
  const { permanentDraftId } = opened ?? {}
  if (selected && draftsEnabled(core)) core.workspace.commands.state.editDraft?.(selected, { permanentDraftId })
}

/** In the sample mailbox, nothing is sent. A reply is written under its message, a forwarded one in a dialog. */
function respondInSample(core: StoreCore, mode: ReplyMode, { from, subject, body }: MailMessage): void {
  if (mode !== 'forward') {
    core.set({ replyOpen: true, mailOpen: true })
    return
  }
  const text = ['', `From: ${from}`, ...body].join('\n\n').replace(/<\/?strong>/g, '')
  writeSampleTexts({ compose: { to: '', subject: `Fwd: ${subject}`, body: text } })
  core.workspace.commands.state.compose?.()
}
