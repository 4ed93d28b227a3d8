import type { MailMessage } from '../../api/message.ts'
import type { MailtoFields } from '../../safe-html/mailto.ts'
import type { QuickReply, ReplyMode } from '../../workspace/hand-overs.ts'
import { readSampleTexts, writeSampleTexts } from '../../workspace/sample-texts.ts'
import type { StoreCore } from './core.ts'

/** An open draft may have been replaced by its next revision when the composer closes. */
export function keepWritten(core: StoreCore): void {
  const { navigation } = core.workspace
  let { composing } = navigation.state
  core.effect(
    () => [navigation.state.composing],
    () => {
      const closed = composing && !navigation.state.composing
      composing = navigation.state.composing
      if (closed && core.state.opened?.isDraft) core.workspace.account.reload()
      else if (closed) core.checkMail()
      return undefined
    },
  )
}

/** A reply that was begun in the sample mailbox opens with its message, where those are listed. */
export function keepSampleReply(core: StoreCore): void {
  core.effect(
    () => [core.state.selected, core.state.folder],
    () => {
      const { selected, folder } = core.state
      const begun = core.source.mode === 'demo' && folder === 'Drafts' && readSampleTexts().replies[selected ?? '']
      core.set({ replyOpen: Boolean(begun) })
      return undefined
    },
  )
}

export function replyEnabled(core: StoreCore): boolean {
  if (core.source.mode !== 'live') return false
  return core.opened?.origin?.draftsEnabled ?? core.writingOptions?.draftsEnabled === true
}

/** Writes to the address of a link in the open message. */
export function composeEmailLink(core: StoreCore, fields: MailtoFields): void {
  const { handOvers, notices } = core.workspace
  const { write, writeFrom } = handOvers.state
  const message = core.opened
  if (!replyEnabled(core) || core.busy) notices.notify('Writing is unavailable for this mailbox.')
  else if (message) writeFrom?.(message.id, fields)
  else write?.(fields)
}

/** Answers the open message. */
export function respond(core: StoreCore, mode: ReplyMode, quick?: QuickReply): void {
  const message = core.opened
  if (message && core.source.mode === 'demo') respondInSample(core, mode, message)
  if (!message || (message.isDraft && mode !== 'copy') || !replyEnabled(core) || core.busy) return
  core.workspace.handOvers.state.answer?.({ mode, message, quick })
}

/** Opens the selected draft. */
export function editDraft(core: StoreCore): void {
  const { selected } = core.state
  if (selected && replyEnabled(core)) core.workspace.handOvers.state.editDraft?.(selected)
}

/** Nothing leaves the sample mailbox: a reply is written under its message, a forwarded one in a dialog. */
function respondInSample(core: StoreCore, mode: ReplyMode, { from, subject, body }: MailMessage): void {
  if (mode !== 'forward') {
    core.set({ replyOpen: true, mailOpen: true })
    return
  }
  const text = ['', `From: ${from}`, ...body].join('\n\n').replace(/<\/?strong>/g, '')
  writeSampleTexts({ compose: { to: '', subject: `Fwd: ${subject}`, body: text } })
  core.workspace.handOvers.state.write?.()
}
