import type { SenderIdentity } from '../../shared/mail/mail.ts'
import { domainOf, isEmailAddress, wildcardIdentity } from '../../shared/mail/mail-address.ts'
import type { MailMessage } from '../api/message.ts'
import type { ReplyRequest } from '../workspace/workspace-commands.ts'
import { matchesIdentityAddress } from './sender.ts'

/**
 * The sender to reply from: the one that the message was sent to or, for the user's own messages, sent from. Only
 * messages that don't name the user are answered in the name of a group.
 */
export function replyIdentity(identities: SenderIdentity[], { addresses }: MailMessage): SenderIdentity {
  const personal = identities.filter(({ isGroup }) => !isGroup)
  for (const candidates of [personal, identities]) {
    const fixed = candidates.filter((identity) => !wildcardIdentity(identity))
    for (const list of [addresses.to, addresses.cc, addresses.from]) {
      const isAddressed = (identity: SenderIdentity) =>
        list.some((address) => matchesIdentityAddress(identity, address))
      const identity = fixed.find(isAddressed) ?? candidates.find(isAddressed)
      if (identity) return identity
    }
  }
  // There is always one: without senders, the composer doesn't open.
  return identities.find((identity) => !wildcardIdentity(identity)) ?? identities[0]!
}

/** Returns an address of the user's domain that the message was sent to, but that isn't a sender yet. */
export function possibleAlias(
  identities: SenderIdentity[],
  { from, to, cc }: MailMessage['addresses'],
): string | undefined {
  // Many people write to themselves, with everybody else in Bcc.
  const writers = new Set(from.map(normalized))
  const received = [...to, ...cc].filter((address) => !writers.has(normalized(address)))
  const isKnown = (address: string) => identities.some((identity) => matchesIdentityAddress(identity, address))
  // A known sender has received the message or, if it is in `from`, the recipients are other people.
  if ([...from, ...received].some(isKnown)) return undefined
  const domains = new Set(
    identities.filter((identity) => !wildcardIdentity(identity)).map(({ email }) => domainOf(email)),
  )
  return received.find(
    (address) => isEmailAddress(address) && !wildcardIdentity({ email: address }) && domains.has(domainOf(address)),
  )
}

/** Returns the recipients of a reply or a forwarded message. */
export function recipients(
  mode: ReplyRequest['mode'],
  addresses: MailMessage['addresses'],
  ownAddresses: string[],
  identity: SenderIdentity,
) {
  const automaticBcc = identity.bcc.map(({ email }) => email)
  if (mode === 'forward') return { to: '', cc: '', bcc: joined(automaticBcc) }
  // Other mailboxes that are signed in stay recipients. They can belong to somebody else who uses the same tablet.
  const used = new Set(['', ...ownAddresses.map(normalized)])
  const unused = (list: string[]) =>
    list.filter((address) => !used.has(normalized(address)) && used.add(normalized(address)))

  const writers = addresses.replyTo.length ? addresses.replyTo : addresses.from
  const to = unused(writers)
  // A reply to the user's own message goes to its recipients.
  if (mode === 'reply-all' || to.length === 0) to.push(...unused(addresses.to))
  // A newsletter can ask for replies to somebody who also receives it.
  if (to.length === 0) to.push(...unused(addresses.from))
  const cc = mode === 'reply-all' ? unused(addresses.cc) : []
  const hasOthers = to.length + cc.length > 0
  // A message to all parents of a class, for example, is only sent to Bcc. "Reply all" reaches the same people.
  const hidden =
    mode === 'reply-all' && !hasOthers ? unused(addresses.bcc.filter((each) => !automaticBcc.includes(each))) : []
  const isNoteToSelf = !hasOthers && hidden.length === 0
  return { to: joined(isNoteToSelf ? writers : to), cc: joined(cc), bcc: joined([...hidden, ...automaticBcc]) }
}

function normalized(address: string): string {
  return address.trim().toLowerCase()
}

export function joined(addresses: string[]): string {
  return addresses.join(', ')
}
