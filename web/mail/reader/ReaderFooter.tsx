/*
 * Renders the row of main actions under the open message, with a separate reply button. All
 * actions come from readerActions, which decides their labels, icons and whether they are allowed,
 * while this component adds the count of checked rows. During a running action every button is
 * disabled.
 */
import { useRef } from 'react'
import { CLASS } from '../../ui/class-names.ts'
import { Icon } from '../../ui/Icon.tsx'
import { useCaretRemoval } from '../../ui/use-caret-removal.ts'
import { type Organize, readerActions, shortLabel } from '../actions.ts'
import { useMail } from '../use-mail.ts'
import './reader-footer.css'

export function ReaderFooter({ onOrganize }: { onOrganize: Organize }) {
  const mail = useMail()
  const footer = useRef<HTMLElement>(null)
  // Needed because the footer can disappear while the caret of a screen reader is inside it.
  useCaretRemoval(footer)
  const { trash, archive, forward, move, label, reply } = readerActions(mail, onOrganize)
  const checked = mail.checkedRows.length
  // With 3 checked rows the texts read "Trash (3)" and "Move (3)". With none, the count is empty.
  const count = checked ? ` (${checked})` : ''
  // Forward has no count here and no data-count below, unlike the other four. These buttons use
  // aria-disabled when an action is not allowed, so they stay focusable and their title can give
  // the reason. The click handler therefore has to check allowed again.
  const buttons = [
    { action: trash, text: `Trash${count}` },
    { action: archive, text: `Archive${count}` },
    { action: forward, text: 'Forward' },
    { action: move, text: `Move${count}` },
    { action: label, text: `Labels${count}` },
  ]
  return (
    <footer ref={footer} className={CLASS.readerFooter}>
      <div className={checked ? 'action-pill counting' : 'action-pill'}>
        {buttons.map(({ action, text }) => (
          <button
            key={action.id}
            type="button"
            className={action === trash ? 'delete-action' : undefined}
            title={action.blocked ?? (checked ? action.label : shortLabel(action))}
            aria-label={shortLabel(action)}
            data-count={checked && action !== forward ? checked : undefined}
            disabled={mail.actionBusy}
            aria-disabled={!action.allowed}
            onClick={() => action.allowed && action.run()}
          >
            <Icon name={action.icon} />
            <span>{text}</span>
          </button>
        ))}
      </div>
      <button
        type="button"
        className={CLASS.replyOrb}
        title={reply.blocked ?? `Reply (${reply.key})`}
        aria-keyshortcuts={reply.key}
        disabled={mail.actionBusy || !reply.allowed}
        onClick={reply.run}
      >
        <Icon name="reply" />
        Reply
      </button>
    </footer>
  )
}
