import type { WritingOptions } from '../../shared/mail/mail.ts'
import type { LiveSource } from '../api/source.ts'
import type { Workspace } from '../workspace/workspace.ts'
import type { ComposeIntent } from './writing.ts'

export const WRITING_UNAVAILABLE = 'Writing is unavailable for this mailbox.'

/** Replaces the ids that the combined inboxes use by those of the account. `id` is the one of the message or draft. */
export function inOwnAccount(
  { reply, draftId, ...intent }: ComposeIntent,
  unified: NonNullable<LiveSource['unified']>,
  id: string,
): ComposeIntent {
  return {
    ...intent,
    ...(reply && { reply: { ...reply, message: unified.ownMessage(reply.message) } }),
    ...(draftId && { draftId: id }),
  }
}

/**
 * Prepares a reply for another account. There, the ids of the folders belong to others, and a draft can't refer to the
 * files, so those of a forwarded message are loaded.
 */
export async function forOtherAccount(
  intent: ComposeIntent,
  source: LiveSource,
  { notices }: Workspace,
): Promise<ComposeIntent> {
  const { reply } = intent
  if (!reply) return intent
  const message = { ...reply.message, mailboxIds: {} }
  if (reply.mode !== 'forward') return { ...intent, reply: { ...reply, message } }
  if (message.forwardAttachments.length) notices.notify('Loading the attached files…')
  const files: File[] = []
  for (const { partId, name, type } of message.forwardAttachments) {
    const { blob } = await source.attachment!(message.id, partId)
    files.push(new File([blob], name, { type }))
  }
  const withoutFiles = { ...message, hasAttachment: false, files: [], forwardAttachments: [] }
  return { ...intent, files, reply: { ...reply, message: withoutFiles } }
}

/** Returns the user's own account if nothing can be written in this one. */
export async function writableAccount(source: LiveSource): Promise<{ source: LiveSource; options: WritingOptions }> {
  const options = await readWritingOptions(source)
  if (options?.draftsEnabled) return { source, options }
  const chosen = source.ownAccount ?? source
  return { source: chosen, options: await writingOptionsOf(chosen) }
}

export async function writingOptionsOf(source: LiveSource): Promise<WritingOptions> {
  const options = await readWritingOptions(source)
  if (!options?.draftsEnabled) throw new Error(WRITING_UNAVAILABLE)
  return options
}

/** Doesn't load known options again, because people also start to write where there is no connection. */
async function readWritingOptions(source: LiveSource): Promise<WritingOptions | undefined> {
  return source.lastWritingOptions?.() ?? source.writingOptions?.()
}
