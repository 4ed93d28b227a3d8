import { useEffect, useState } from 'react'
import { Icon, type IconProps } from '../../ui/Icon.tsx'
import { IconButton } from '../../ui/IconButton.tsx'
import { PopoverMenu } from '../../ui/PopoverMenu.tsx'
import { shownScope } from '../../workspace/account.ts'
import { useSource } from '../../workspace/use-workspace.ts'
import type { BulkKind } from '../store/record.ts'
import { useMail } from '../use-mail.ts'
import type { Organize } from './row-actions.ts'

interface BulkBarProps {
  onOrganize: Organize
  onExport(): void
  onCleared(): void
}

/** What can be done to the checked messages together. */
export function BulkBar({ onOrganize, onExport, onCleared }: BulkBarProps) {
  const { actionBusy, bulkProgress, checkedRows, clearChecked, canBulk, bulkAction } = useMail()
  const [menu, setMenu] = useState<HTMLElement | null>(null)
  useCloseWithView(() => setMenu(null))

  const progress = bulkProgress || `${checkedRows.length} selected`
  const clear = () => {
    clearChecked()
    onCleared()
  }
  return (
    // biome-ignore lint/a11y/useSemanticElements: buttons, not form fields
    <div className="bulk-bar" role="group" aria-label="Selected message actions">
      <IconButton name="x" label="Clear selection" disabled={actionBusy} onClick={clear} />
      <span className="bulk-progress" role="status" title={progress}>
        {progress}
      </span>
      <IconButton
        name="trash-2"
        label="Move selected to Trash"
        disabled={!canBulk('trash')}
        onClick={() => bulkAction('trash')}
      />
      <IconButton
        name="archive"
        label="Archive selected"
        disabled={!canBulk('archive')}
        onClick={() => bulkAction('archive')}
      />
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

interface BulkItem {
  icon: IconProps['name']
  label: string
  run(): void
  disabled?: boolean
  title?: string
}

function BulkMenu({ anchor, onClose, onOrganize, onExport }: BulkMenuProps) {
  const mail = useMail()
  const { canBulk, bulkAction, bulkStarKind, canBulkOrganize, bulkOrganizeBlocked } = mail
  const close = (returnFocus = false) => {
    onClose()
    if (returnFocus) anchor.focus({ preventScroll: true })
  }
  const change = (icon: IconProps['name'], label: string, kind: BulkKind): BulkItem => {
    return { icon, label, disabled: !canBulk(kind), run: () => void bulkAction(kind) }
  }
  const organize = (icon: IconProps['name'], label: string, mode: 'move' | 'label'): BulkItem[] => {
    if (!mail.organizationEnabled) return []
    return [{ icon, label, disabled: !canBulkOrganize, title: bulkOrganizeBlocked, run: () => onOrganize(mode) }]
  }
  const items = [
    ...organize('folder-input', 'Move selected to a folder', 'move'),
    change('mail-open', 'Mark selected read', 'read'),
    change('mail', 'Mark selected unread', 'unread'),
    change('star', bulkStarKind === 'star' ? 'Star selected' : 'Unstar selected', bulkStarKind),
    {
      icon: 'tag',
      label: 'Tag selected messages',
      disabled: mail.actionBusy || !mail.checkedRows.some(mail.canTag),
      run: mail.openBulkTags,
    },
    ...organize('tags', 'Add a label to selected', 'label'),
    ...(canBulk('inbox') ? [change('inbox', 'Move selected to Inbox (not junk)', 'inbox')] : []),
    ...(!canBulk('inbox') && mail.checkedRows.some((row) => mail.canRoleMove('junk', row))
      ? [change('shield-alert', 'Move selected to Junk', 'junk')]
      : []),
    ...(mail.exportGroups.some(({ available }) => available)
      ? [{ icon: 'download', label: 'Export selected messages', disabled: mail.actionBusy, run: onExport }]
      : []),
  ]
  return (
    <PopoverMenu
      anchor={anchor}
      onClose={close}
      id="bulk-message-actions"
      label="More bulk actions"
      placement="above-end"
    >
      {items.map(({ icon, label, run, disabled, title }) => (
        <button
          key={label}
          type="button"
          disabled={disabled}
          title={title || undefined}
          onClick={() => {
            close(true)
            run()
          }}
        >
          <Icon name={icon} />
          {label}
        </button>
      ))}
    </PopoverMenu>
  )
}

/** What was opened for one folder means nothing in the next. */
function useCloseWithView(close: () => void): void {
  const scope = shownScope(useSource())
  const folder = useMail((mail) => mail.folder)
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs when the view changes
  useEffect(close, [scope, folder])
}
