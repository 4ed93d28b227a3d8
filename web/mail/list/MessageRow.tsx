/*
 * Renders one message of the list and turns clicks and keys into actions of the mail store. A
 * plain click or Enter opens the message, and clicks with a modifier key check it. The checkbox
 * and the star sit inside the row and keep their clicks from reaching it. What can be worked out
 * for the whole list arrives as props, while the handlers call read() to get the state at the time
 * of the event.
 */
import { type KeyboardEvent, type MouseEvent, memo } from 'react'
import type { TagDefinition } from '../../../shared/mail/organizing.ts'
import type { MailMessage } from '../../api/message.ts'
import { CLASS } from '../../ui/class-names.ts'
import { openContextMenu } from '../../ui/context-menu.ts'
import { Icon } from '../../ui/Icon.tsx'
import { useWorkspace } from '../../workspace/use-workspace.ts'
import type { Organize } from '../actions.ts'
import { otherLabels } from '../mailboxes.ts'
import { CopyCodeButton } from '../reader/CopyCodeButton.tsx'
import { findOneTimeCode } from '../reader/one-time-code.ts'
import { TagChips } from '../tags/TagChips.tsx'
import { threadBadgeCount, threadHasUnread } from '../threads.ts'
import { useMailReader } from '../use-mail.ts'
import { HighlightedText } from './HighlightedText.tsx'
import { messageContextMenu } from './message-context-menu.ts'
import './message-row.css'

/**
 * React compares these props one by one by identity. An object or function that the parent creates
 * anew on each render, such as "search", would defeat the memoization and render every row again.
 */
interface MessageRowProps {
  message: MailMessage
  selected: boolean
  checked: boolean
  selectable: boolean
  /** The recipients, for messages that the user has sent. */
  recipients?: string
  starrable: boolean
  /** The search words to highlight. Undefined if no search is shown. */
  search?: { terms: RegExp | null }
  /** The name of the current folder. */
  folder: string
  /** Undefined if tags are hidden. */
  tagsFor?(message: MailMessage): TagDefinition[]
  onOrganize: Organize
}

/** Memoized, because a list can have thousands of rows. */
export const MessageRow = memo(function MessageRow(props: MessageRowProps) {
  const { message, selected, checked, selectable, recipients, starrable, search, folder, tagsFor, onOrganize } = props
  const read = useMailReader()
  const { commands } = useWorkspace()
  const { id, from, subject, preview, origin } = message
  const people = recipients ?? from
  const unread = threadHasUnread(message)
  const count = threadBadgeCount(message)
  const terms = search?.terms ?? null
  // Search results can come from different folders, so each row looks up its own. The name is also
  // passed to otherLabels, together with the labels of the message.
  const location = search ? read().messageFolderName(message) : folder
  const tags = tagsFor?.(message) ?? []
  const classes = [
    CLASS.messageRow,
    unread && 'unread',
    count > 0 && 'grouped',
    selected && CLASS.selected,
    checked && 'checked',
  ]

  const click = ({ shiftKey, ctrlKey, metaKey }: MouseEvent) => {
    // Shift wins if several keys are held. In a list without selection, modifier keys are ignored
    // and the click opens the message.
    if (selectable && shiftKey) read().toggleChecked(id, true)
    else if (selectable && (ctrlKey || metaKey)) read().toggleAnotherChecked(id)
    else read().select(id)
  }
  const keyDown = (event: KeyboardEvent) => {
    // Keys pressed on the checkbox or a button inside the row bubble up to here. Without the check
    // of the target, Space on the checkbox would open the message instead of checking it.
    if (event.target !== event.currentTarget || (event.key !== 'Enter' && event.key !== ' ')) return
    // Space would otherwise scroll the list.
    event.preventDefault()
    read().select(id)
  }
  // The menu is built when it is opened, not while rendering, which spares that work for each row.
  const contextMenu = (event: MouseEvent) =>
    openContextMenu(event, messageContextMenu(read(), message, onOrganize, commands.state.addEvent))
  return (
    <div
      role="listitem"
      className={classes.filter(Boolean).join(' ')}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: Enter opens the message
      tabIndex={0}
      data-id={id}
      data-scroll-id={id}
      aria-label={`${people}: ${subject}${count > 0 ? `, conversation of ${count} messages` : ''}`}
      aria-description={unread ? 'Unread' : undefined}
      aria-current={selected || undefined}
      onClick={click}
      // Otherwise, a click with Shift would select text.
      onMouseDown={(event) => event.shiftKey && event.preventDefault()}
      onKeyDown={keyDown}
      onContextMenu={contextMenu}
    >
      {selectable && <RowCheck message={message} checked={checked} />}
      {/* Screen readers that read the list line by line skip the description of the row. */}
      {unread && <span className="unread-dot" role="img" aria-label="Unread" />}
      <span className="row-sender">
        <span dir="auto">{people}</span>
        {count > 0 && (
          <span className="thread-count" title={`${count} messages in this conversation`}>
            {count}
          </span>
        )}
      </span>
      <span className="row-subject" dir="auto">
        <HighlightedText text={subject} terms={terms} />
      </span>
      <span className="row-preview" dir="auto">
        <HighlightedText text={preview} terms={terms} />
      </span>
      {search && (
        <span className="row-folder">
          <Icon name="folder" />
          {location}
        </span>
      )}
      {origin && <span className="message-source">{origin.name}</span>}
      <RowExtras message={message} labels={otherLabels(location, read().messageLabels(message))} />
      <StarButton message={message} permitted={starrable} />
      <time className="row-time">{message.time}</time>
      {tags.length > 0 && <TagChips tags={tags} />}
    </div>
  )
})

/** A line with a one-time code, labels and attachments, if there are any. */
function RowExtras({ message, labels }: { message: MailMessage; labels: string[] }) {
  const { subject, preview, files, hasAttachment } = message
  const code = findOneTimeCode(subject, preview)
  // The list of files can be empty although the message is known to have an attachment. The row
  // then says "Attachment" instead of a number.
  const hasFiles = files.length > 0 || hasAttachment
  if (!code && !hasFiles && labels.length === 0) return null
  return (
    <div className="row-extras">
      {code && <CopyCodeButton code={code} compact />}
      {labels.map((label) => (
        <span key={label} className="row-label">
          {label}
        </span>
      ))}
      {hasFiles && (
        <span className="row-files">
          <Icon name="paperclip" />
          {files.length === 0 ? 'Attachment' : `${files.length} ${files.length === 1 ? 'file' : 'files'}`}
        </span>
      )}
    </div>
  )
}

/**
 * React reports the change of a checkbox from the native click, which is how the Shift key can be
 * read here. MouseEvent is the class of the browser in this check, because the import from React
 * is only a type. With Shift, toggleChecked gets the same arguments as for a Shift click on the
 * row. The click must not bubble, or the row would open the message as well.
 */
function RowCheck({ message, checked }: { message: MailMessage; checked: boolean }) {
  const read = useMailReader()
  return (
    <input
      type="checkbox"
      className="row-check"
      aria-label={`Select message from ${message.from}: ${message.subject}`}
      checked={checked}
      onChange={({ nativeEvent: press }) =>
        read().toggleChecked(message.id, press instanceof MouseEvent && press.shiftKey)
      }
      onClick={(event) => event.stopPropagation()}
    />
  )
}

/**
 * One element for all rows. Since its identity stays the same, React skips the icon when a star
 * button renders again.
 */
const star = <Icon name="star" />

/** The star of a message. If it is disabled, clicking it must not open the message. */
function StarButton({ message, permitted }: { message: MailMessage; permitted: boolean }) {
  const read = useMailReader()
  const press = (event: MouseEvent) => {
    // This has to come before the check of the permission. The button uses aria-disabled instead
    // of "disabled", so it still receives the click and can stop it.
    event.stopPropagation()
    // The new value is the opposite of the star that this row shows: a starred message passes
    // false.
    if (permitted) read().setFlag('$flagged', !message.star, message.id)
  }
  return (
    <button
      type="button"
      className={message.star ? 'row-star starred' : 'row-star'}
      aria-label={`${message.star ? 'Unstar' : 'Star'} message from ${message.from}`}
      aria-disabled={!permitted}
      onClick={press}
    >
      {star}
    </button>
  )
}
