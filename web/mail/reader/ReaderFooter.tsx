import { CLASS } from '../../ui/class-names.ts'
import { Icon } from '../../ui/Icon.tsx'
import { useMail } from '../use-mail.ts'
import { type OrganizeMode, useOrganizing, useReaderActions, useReplies } from './use-reader-actions.ts'
import './reader-footer.css'

export function ReaderFooter({ onOrganize }: { onOrganize(mode: OrganizeMode): void }) {
  const { trash, archive } = useReaderActions()
  const { respond, enabled } = useReplies()
  const { disabled, titles } = useOrganizing()
  const checked = useMail((mail) => mail.checkedRows.length)
  const count = checked ? ` (${checked})` : ''

  return (
    <footer className={CLASS.readerFooter}>
      <div className="action-pill">
        <button
          type="button"
          className="delete-action"
          title={trash.label}
          aria-label="Move to Trash"
          disabled={trash.disabled}
          onClick={trash.run}
        >
          <Icon name="trash-2" />
          <span>Trash{count}</span>
        </button>
        <button
          type="button"
          title={archive.label}
          aria-label="Archive"
          disabled={archive.disabled}
          onClick={archive.run}
        >
          <Icon name="archive" />
          <span>Archive{count}</span>
        </button>
        <button type="button" aria-label="Forward" disabled={!enabled} onClick={() => respond('forward')}>
          <Icon name="forward" />
          <span>Forward</span>
        </button>
        <button
          type="button"
          title={titles.move}
          aria-label="Move"
          disabled={disabled}
          onClick={() => onOrganize('move')}
        >
          <Icon name="folder-input" />
          <span>Move{count}</span>
        </button>
        <button
          type="button"
          title={titles.label}
          aria-label="Labels"
          disabled={disabled}
          onClick={() => onOrganize('label')}
        >
          <Icon name="tag" />
          <span>Labels{count}</span>
        </button>
      </div>
      <button
        type="button"
        className={CLASS.replyOrb}
        title="Reply (R)"
        aria-keyshortcuts="R"
        disabled={!enabled}
        onClick={() => respond('reply')}
      >
        <Icon name="reply" />
        Reply
      </button>
    </footer>
  )
}
