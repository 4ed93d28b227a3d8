/*
 * Renders the toolbar above the open message: message actions on the left, view and navigation
 * buttons on the right. Both groups read the shared mail state and call its functions, and the
 * left group applies to the checked rows when there are some. Much of the code protects the focus,
 * since buttons whose action becomes impossible are often marked with aria-disabled instead of
 * being disabled. The right group also tracks whether it has the focus, so that a new position is
 * announced only to someone stepping through messages.
 */
import { type Ref, useState } from 'react'
import type { Action } from '../../ui/action.ts'
import { IconButton } from '../../ui/IconButton.tsx'
import { type Organize, readerActions } from '../actions.ts'
import { useMail } from '../use-mail.ts'
import { closeMessage } from '../workspace-focus.ts'
import { DownloadOriginalButton } from './DownloadOriginalButton.tsx'
import './reader-toolbar.css'

interface ReaderToolbarProps {
  /** Receives the element where the display tools of the message are rendered. */
  tools: Ref<HTMLDivElement>
  menuOpen: boolean
  /**
   * The opener is the clicked button, which the menu can use as its anchor.
   */
  onMenu(opener: HTMLElement): void
  onOrganize: Organize
}

export function ReaderToolbar({ tools, menuOpen, onMenu, onOrganize }: ReaderToolbarProps) {
  const mail = useMail()
  const { message, selectedMessage, readerExpanded, checkedRows, rows } = mail
  const { trash, archive, read, star } = readerActions(mail, onOrganize)
  // The action describes what a click would do. If it offers to remove the star, the message has
  // one now.
  const starred = star.id === 'unstar'
  // Gives -1 if the selected message is not among the rows, and then no position is shown. Index 1
  // in a list of 2 rows is shown as "2 of 2".
  const position = rows.findIndex((row) => row.id === mail.selected)
  // True while the focus is inside the right button group. Moving from one of its buttons to
  // another keeps it true, because the blur handler checks where the focus goes. If the focus
  // leaves the page, there is no related target and the value becomes false.
  const [isStepping, setStepping] = useState(false)
  /** Not `disabled`, because the focus would be lost at the end of the list. */
  const stepProps = (step: 1 | -1) => ({
    'aria-disabled': !mail.hasNeighbor(step),
    // A button with aria-disabled still receives clicks, so the neighbor is checked again before
    // navigating.
    onClick: () => mail.hasNeighbor(step) && mail.navigate(step),
  })
  // With checked rows, the toolbar shows their number and hides the download button, which handles
  // a single message.
  const bulk = checkedRows.length > 0
  const expandLabel = readerExpanded ? 'Exit full screen' : 'Full screen message'

  return (
    <div className="reader-toolbar" role="toolbar" aria-label="Message">
      <div>
        <IconButton name="arrow-left" label="Back to inbox" onClick={() => closeMessage(mail, mail.closeReader)} />
        {bulk && <span className="toolbar-scope">{checkedRows.length} selected:</span>}
        <ActionButton action={trash} />
        <ActionButton action={archive} />
        <span className="toolbar-separator" />
        <ActionButton action={read} mark="unread" />
        <ActionButton action={star} className={starred ? 'reader-star starred' : 'reader-star'} pressed={starred} />
        {/* Next to "2 selected:", it would seem to download those messages. */}
        {selectedMessage && !bulk && (
          <DownloadOriginalButton key={`toolbar:${selectedMessage.id}`} id={selectedMessage.id} compact />
        )}
        <div ref={tools} className="hero-tools" />
        <IconButton
          name="ellipsis"
          label="More message actions"
          disabled={!message || mail.actionBusy}
          aria-expanded={menuOpen}
          aria-controls={menuOpen ? 'reader-message-actions' : undefined}
          onClick={({ currentTarget }) => onMenu(currentTarget)}
        />
      </div>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: only notices the focus of the buttons */}
      <div
        onFocus={() => setStepping(true)}
        onBlur={({ currentTarget, relatedTarget }) => setStepping(currentTarget.contains(relatedTarget))}
      >
        <IconButton
          name={readerExpanded ? 'minimize-2' : 'maximize-2'}
          label={expandLabel}
          title={readerExpanded ? 'Exit full screen (Esc)' : expandLabel}
          className="reader-expand"
          aria-pressed={readerExpanded}
          disabled={!message}
          onClick={() => mail.setReaderExpanded(!readerExpanded)}
        />
        <IconButton
          name="x"
          label="Clear message selection"
          shortcut="Escape"
          disabled={!mail.selected}
          onClick={() => closeMessage(mail, mail.deselect)}
        />
        {/* The focus stays on "Next message", so screen readers have to announce which one that is. */}
        <span className="position" aria-live={isStepping ? 'polite' : undefined}>
          {position >= 0 && `${(position + 1).toLocaleString()} of ${rows.length.toLocaleString()}`}
          {isStepping && <span>: {rows[position]?.subject}</span>}
        </span>
        <IconButton name="chevron-up" label="Previous message" shortcut="K" {...stepProps(-1)} />
        <IconButton name="chevron-down" label="Next message" shortcut="J" {...stepProps(1)} />
      </div>
    </div>
  )
}

interface ActionButtonProps {
  action: Action
  /**
   * Passed on as the action property of the icon button. The read action uses the fixed value
   * "unread", whichever direction it currently has.
   */
  mark?: string
  /**
   * The star action uses this to look different while it is set.
   */
  className?: string
  /**
   * Left undefined for actions that are not toggles, so that they get no aria-pressed attribute.
   */
  pressed?: boolean
}

/**
 * The title gives the reason if an action is blocked, and the label otherwise.
 */
function ActionButton({ action: { icon, label, allowed, blocked, run }, mark, className, pressed }: ActionButtonProps) {
  // Selects a single value instead of the whole mail state. While an action is running, the button
  // is disabled in any case.
  const busy = useMail((mail) => mail.actionBusy)
  // Decides how a forbidden action is shown. With no message selected the button is disabled. With
  // one selected it is only marked with aria-disabled and keeps the focus, and the click handler
  // ignores it.
  const isOpen = useMail((mail) => mail.selected !== null)
  return (
    <IconButton
      name={icon}
      label={label}
      title={blocked ?? label}
      action={mark}
      className={className}
      disabled={busy || (!allowed && !isOpen)}
      // Not `disabled`, because "Archive" would lose the focus in search results, where the message stays open.
      aria-disabled={!allowed}
      aria-pressed={pressed}
      onClick={() => allowed && run()}
    />
  )
}
