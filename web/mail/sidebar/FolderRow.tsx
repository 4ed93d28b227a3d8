/*
 * Renders one folder line of the sidebar with its icon, name, unread count and optional fold
 * button. A click changes the folder in the mail store and closes the navigation of the shell, if
 * there is one.
 */
import type { MouseEvent, ReactNode } from 'react'
import { CLASS } from '../../ui/class-names.ts'
import { Icon, type IconName } from '../../ui/Icon.tsx'
import { useShellSlots } from '../../ui/ShellSlot.tsx'
import { useMail } from '../use-mail.ts'

/**
 * Depth 2 is indented by 15 + 2 * 12 = 39 pixels. Deeper levels than 5 stay at 75, and depth 0 has
 * no inline margin.
 */
const MAX_INDENT = 5

const ROLE_ICONS: Record<string, IconName> = {
  inbox: 'inbox',
  sent: 'send',
  trash: 'trash-2',
  drafts: 'file-pen-line',
}

/**
 * Folders without a role, or with one that isn't in the table, get the plain folder icon.
 */
export function folderIcon(role: string | null): IconName {
  return ROLE_ICONS[role ?? ''] ?? 'folder'
}

interface FolderRowProps {
  id: string
  name: string
  icon: IconName
  /** The number of unread messages. Undefined if there are none. */
  count?: number
  depth?: number
  onContextMenu?(event: MouseEvent): void
  /** The button that collapses the subfolders. */
  children?: ReactNode
}

export function FolderRow({ id, name, icon, count, depth = 0, onContextMenu, children }: FolderRowProps) {
  // During a search or outside the mail section no folder is marked as current, even though the
  // store still holds one.
  const isCurrent = useMail((mail) => mail.isShown && !mail.searching && mail.folder === id)
  const changeFolder = useMail((mail) => mail.changeFolder)
  const slots = useShellSlots()
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the context menu key works on the button inside
    <div
      className="nav-row"
      style={depth > 0 ? { marginInlineStart: 15 + Math.min(depth, MAX_INDENT) * 12 } : undefined}
      onContextMenu={onContextMenu}
    >
      {children}
      <button
        type="button"
        className={isCurrent ? `${CLASS.navigationItem} ${CLASS.selected}` : CLASS.navigationItem}
        aria-current={isCurrent ? 'page' : undefined}
        onClick={() => {
          // The folder is changed even if this row is already the current one.
          changeFolder(id)
          slots?.closeNavigation()
        }}
      >
        <Icon name={icon} />
        <span title={name} dir="auto">
          {name}
        </span>
        {count !== undefined && <b>{count.toLocaleString()}</b>}
      </button>
    </div>
  )
}
