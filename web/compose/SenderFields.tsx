/*
 * Renders the choice of who a message is sent from, plus a text field for the exact address when
 * the chosen sender is a wildcard identity. The values of the select carry two kinds of choice: an
 * identity id of the current mailbox, or a position such as `other:1:0` that points into the list
 * of other mailboxes. `choose` tells them apart, and either changes the sender of this draft or
 * moves the text to the other mailbox.
 */
import { wildcardIdentity } from '../../shared/mail/mail-address.ts'
import { changeMailbox } from './change-mailbox.ts'
import { isLocked } from './composer.ts'
import { changeSender, senderOf } from './composer-sender.ts'
import { senderName } from './sender.ts'
import { useComposer, useComposerState, useWriting } from './use-composer.ts'

export function SenderFields() {
  const composer = useComposer()
  // The `!` requires that this is rendered only while the composer holds a record. `changeMailbox`
  // sets the record to null during a move.
  const draft = useComposerState((state) => state.record!.draft)
  const locked = useComposerState(isLocked)
  const identities = useWriting(({ options }) => options?.identities)
  const others = useWriting(({ state }) => state.otherSenders)
  // A reply can be sent only from the mailbox of the original message.
  const isNew = useWriting(({ state }) => !state.intent?.reply && !state.intent?.draftId) && !draft.inReplyTo?.length
  // Without a sender, the select gets a placeholder option whose value is the draft's own
  // `identityId`, so that the controlled value still matches an option.
  const sender = senderOf(composer)
  const choose = (value: string) => {
    // `other:1:0` means the first identity of the second mailbox. For a plain identity id, nothing
    // matches, `Number(undefined)` is NaN, the lookup finds no mailbox, and `changeSender` gets
    // the value.
    const [, group, index] = /^other:(\d+):(\d+)$/.exec(value) ?? []
    const mailbox = others[Number(group)]
    const identity = mailbox?.identities[Number(index)]
    if (mailbox && identity) changeMailbox(composer, mailbox.key, identity.id)
    else changeSender(composer, value)
  }

  return (
    <>
      <label className="composer-field">
        <span>From</span>
        <select
          aria-label="Sender"
          value={draft.identityId}
          disabled={locked}
          onChange={(event) => choose(event.target.value)}
        >
          {!sender && <option value={draft.identityId}>Choose a sender</option>}
          {identities?.map((identity) => (
            <option key={identity.id} value={identity.id}>
              {senderName(identity)}
            </option>
          ))}
          {isNew &&
            others.map((mailbox, group) => (
              <optgroup key={mailbox.key} label={`Other mailbox: ${mailbox.username}`}>
                {mailbox.identities.map((identity, index) => (
                  <option key={identity.id} value={`other:${group}:${index}`}>
                    {senderName(identity)}
                  </option>
                ))}
              </optgroup>
            ))}
        </select>
      </label>
      {sender && wildcardIdentity(sender) && (
        <label className="composer-field">
          <span>Sending address</span>
          <input
            type="email"
            required
            maxLength={320}
            placeholder={`name${sender.email.slice(1)}`}
            aria-label="Sending address"
            value={draft.fromEmail ?? ''}
            readOnly={locked}
            onChange={(event) => composer.edit({ fromEmail: event.target.value.trim() })}
          />
          <small>Choose an address in this sender's authorized domain.</small>
        </label>
      )}
    </>
  )
}
