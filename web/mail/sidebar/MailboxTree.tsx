/*
 * Turns the mailboxes into a flat list of rows, with a heading before each account and a fold
 * button on folders that have subfolders. The parent owns the collapsed ids, so toggling only
 * passes a new array up. Each row also has a context menu, whose actions are put together when it
 * opens.
 */
import type { MailFolder } from '../../api/source.ts'
import { type ContextMenuAction, openContextMenu } from '../../ui/context-menu.ts'
import { Icon, type IconName } from '../../ui/Icon.tsx'
import { useShellSlots } from '../../ui/ShellSlot.tsx'
import type { FolderIntent } from '../folders/folder-form.ts'
import { mailboxMenuItems, type VisibleMailboxRow, visibleMailboxRows } from '../mailboxes.ts'
import { useMailReader } from '../use-mail.ts'
import { FolderRow, folderIcon } from './FolderRow.tsx'

interface MailboxTreeProps {
  folders: MailFolder[]
  /** The icon of labels. Folders have an icon for their role. */
  icon?: IconName
  /** The ids of folders whose subfolders are hidden. */
  collapsed: string[]
  onCollapse(collapsed: string[]): void
  /**
   * Without an intent, the dialog opens with the general settings of the folder.
   */
  onManage(folderId: string, intent?: FolderIntent): void
}

export function MailboxTree({ folders, icon, collapsed, onCollapse, onManage }: MailboxTreeProps) {
  const actionsOf = useFolderActions(onManage)
  const rows = visibleMailboxRows(folders, new Set(collapsed))
  // Creates a new array instead of changing the given one, which is part of the parent's state.
  // With ['a', 'b'], toggling 'a' gives ['b'], and toggling 'c' gives ['a', 'b', 'c'].
  const toggle = (id: string) =>
    onCollapse(collapsed.includes(id) ? collapsed.filter((other) => other !== id) : [...collapsed, id])

  // A single list, so that a row keeps its key when it moves to another level.
  return rows.flatMap((row, index) => {
    const { box, depth, hasChildren } = row
    const isCollapsed = collapsed.includes(box.id)
    // Relies on the rows of an account being next to each other. For origins A, A, B, headings
    // appear before the first and third row. Mailboxes without an origin get none.
    const isFirstOfAccount = box.originKey !== undefined && box.originKey !== rows[index - 1]?.box.originKey
    // The same toggle as the fold button, offered in the context menu only for folders with
    // subfolders.
    const fold = { label: `${isCollapsed ? 'Expand' : 'Collapse'} subfolders`, run: () => toggle(box.id) }
    return [
      isFirstOfAccount && (
        <h3 key={box.originKey} className="nav-heading">
          {box.originName}
        </h3>
      ),
      <FolderRow
        key={box.id}
        id={box.id}
        name={box.name}
        icon={icon ?? folderIcon(box.role)}
        count={box.unreadEmails || undefined}
        depth={depth}
        onContextMenu={(event) => openContextMenu(event, [...(hasChildren ? [fold] : []), ...actionsOf(row)])}
      >
        {hasChildren && (
          <button
            type="button"
            className="nav-fold"
            aria-label={`${isCollapsed ? 'Expand' : 'Collapse'} ${box.name} folders`}
            aria-expanded={!isCollapsed}
            onClick={() => toggle(box.id)}
          >
            <Icon name={isCollapsed ? 'chevron-right' : 'chevron-down'} />
          </button>
        )}
      </FolderRow>,
    ]
  })
}

/**
 * Returns a function that builds the menu for a row. It reads the mail state when called, so the
 * menu reflects what is allowed at that moment without rendering the tree again for it.
 */
function useFolderActions(manage: MailboxTreeProps['onManage']): (row: VisibleMailboxRow) => ContextMenuAction[] {
  const getMail = useMailReader()
  const slots = useShellSlots()
  const search = (id: string) => {
    const { applySearch, searchInput } = getMail()
    applySearch('', { mailboxId: id })
    slots?.closeNavigation()
    // The focus waits for the next frame, which gives the search field time to appear after the
    // search has started and the navigation has closed.
    requestAnimationFrame(() => searchInput.current?.focus())
  }
  return ({ box }) => {
    const { actionBusy: disabled, mailboxManagementEnabled } = getMail()
    const managing = [
      ...mailboxMenuItems(box, disabled, (intent) => manage(box.id, intent)),
      { label: 'Folder settings', disabled, run: () => manage(box.id) },
    ]
    // Searching is offered for every folder. Virtual ones can't be managed, so they get no other
    // actions here.
    return [
      { label: 'Search this folder', disabled, run: () => search(box.id) },
      ...(mailboxManagementEnabled && !box.virtual ? managing : []),
    ]
  }
}
