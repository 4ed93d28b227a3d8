/*
 * Shows a bar for the checked messages, with trash and archive in the bar and the other actions in
 * a menu above it. Both take their actions from `checkedActions`, so label, icon and the reason
 * why one is blocked come from the same source. The `menu` state holds the button that opened the
 * menu: it tells whether the menu is open, places it and gets the focus back. While an action
 * runs, the selection can't be cleared and the menu can't be opened.
 */
import { useEffect, useState } from 'react'
import { Icon } from '../../ui/Icon.tsx'
import { IconButton } from '../../ui/IconButton.tsx'
import { PopoverMenu } from '../../ui/PopoverMenu.tsx'
import { useCloseOnBack } from '../../ui/use-close-on-back.ts'
import { currentScope } from '../../workspace/account.ts'
import { useSource } from '../../workspace/use-workspace.ts'
import { checkedActions, type Organize } from '../actions.ts'
import { useMail } from '../use-mail.ts'

interface BulkBarProps {
  onOrganize: Organize
  onExport(): void
  onCleared(): void
}

/** The actions for the checked messages. */
export function BulkBar({ onOrganize, onExport, onCleared }: BulkBarProps) {
  const mail = useMail()
  const { actionBusy, bulkProgress, checkedRows, clearChecked } = mail
  const { trash, archive } = checkedActions(mail, onOrganize, 'bar')
  const [menu, setMenu] = useState<HTMLElement | null>(null)
  useCloseWithView(() => setMenu(null))

  const progress = bulkProgress || `${checkedRows.length} selected`
  const clear = () => {
    clearChecked()
    onCleared()
  }
  // Going back clears the selection as the button does, and likewise not while an action is
  // running.
  useCloseOnBack(true, () => !actionBusy && clear(), 'mail')
  return (
    <div className="bulk-bar" role="group" aria-label="Selected message actions">
      <IconButton name="x" label="Clear selection" disabled={actionBusy} onClick={clear} />
      <span className="bulk-progress" role="status" title={progress}>
        {progress}
      </span>
      {[trash, archive].map(({ id, icon, label, allowed, blocked, run }) => (
        <IconButton key={id} name={icon} label={label} title={blocked} disabled={!allowed} onClick={run} />
      ))}
      <IconButton
        name="ellipsis"
        label="More selected message actions"
        aria-expanded={menu !== null}
        disabled={actionBusy}
        onClick={({ currentTarget }) => setMenu(menu ? null : currentTarget)}
      />
      {menu && <BulkMenu anchor={menu} onClose={() => setMenu(null)} onOrganize={onOrganize} onExport={onExport} />}
    </div>
  )
}

interface BulkMenuProps {
  anchor: HTMLElement
  onClose(): void
  onOrganize: Organize
  onExport(): void
}

function BulkMenu({ anchor, onClose, onOrganize, onExport }: BulkMenuProps) {
  const mail = useMail()
  const close = (returnFocus = false) => {
    onClose()
    if (returnFocus) anchor.focus({ preventScroll: true })
  }
  const actions = checkedActions(mail, onOrganize, 'bar')
  const { move, label, read, unread, tag, inbox, junk, drafts } = actions
  // Inbox and junk share one place: if both are allowed, only inbox is shown, and if neither is,
  // the place is left out. Actions such as `read` stay in the menu when they aren't allowed, but
  // disabled.
  const menuActions = [
    ...(mail.organizationEnabled ? [move] : []),
    read,
    unread,
    actions[mail.bulkStarKind],
    tag,
    ...(mail.organizationEnabled ? [label] : []),
    ...[inbox, junk].filter(({ allowed }) => allowed).slice(0, 1),
    ...(drafts.allowed ? [drafts] : []),
  ]
  return (
    <PopoverMenu
      anchor={anchor}
      onClose={close}
      id="bulk-message-actions"
      label="More bulk actions"
      placement="above-end"
    >
      {menuActions.map(({ id, icon, label, allowed, blocked, run }) => (
        <button
          key={id}
          type="button"
          disabled={mail.actionBusy || !allowed}
          title={blocked}
          onClick={() => {
            // The focus goes back to the button before the action runs. In the other order, it
            // would be taken away from a dialog that the action opens.
            close(true)
            run()
          }}
        >
          <Icon name={icon} />
          {label}
        </button>
      ))}
      {mail.exportGroups.some(({ available }) => available) && (
        <button
          type="button"
          disabled={mail.actionBusy}
          onClick={() => {
            close(true)
            onExport()
          }}
        >
          <Icon name="download" />
          Export selected messages
        </button>
      )}
    </PopoverMenu>
  )
}

/** Closes the menu when another folder is opened. */
function useCloseWithView(close: () => void): void {
  // The effect below also runs on mount, when the menu is still closed. `close` is a new function
  // on each render, so as a dependency it would close the menu right after it was opened.
  const scope = currentScope(useSource())
  const folder = useMail((mail) => mail.folder)
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs when the view changes
  useEffect(close, [scope, folder])
}
