import { type MouseEvent, memo, useRef } from 'react'
import type { FileItem } from '../../../shared/files/files.ts'
import { toMenu } from '../../ui/action.ts'
import { openContextMenu } from '../../ui/context-menu.ts'
import { Icon } from '../../ui/Icon.tsx'
import { IconButton } from '../../ui/IconButton.tsx'
import { fileActions } from '../file-actions.ts'
import { fileDateText, fileKindLabel, fileSizeText, shownName } from '../file-texts.ts'
import { FilePicture } from '../pictures/FilePicture.tsx'
import { useFiles } from '../use-files.ts'

interface FileEntryProps {
  item: FileItem
  /** It is shown as a tile, not as a row. */
  tile: boolean
  /** Picked while items are being picked, else the one whose details are shown. */
  selected: boolean
  selecting: boolean
  /** No more can be picked. */
  full: boolean
  favorite: boolean
}

export const FileEntry = memo(function FileEntry({ item, tile, selected, selecting, full, favorite }: FileEntryProps) {
  const files = useFiles()
  const name = shownName(item)
  const entry = useRef<HTMLLIElement>(null)
  const isFolder = item.kind === 'folder'
  const menu = (event: MouseEvent) => openContextMenu(event, toMenu(fileActions(files, item)))
  /** Beside the details there is less room, and tiles move. */
  const keepInSight = () => {
    if (files.state.open?.id === item.id)
      requestAnimationFrame(() => entry.current?.scrollIntoView({ block: 'nearest' }))
  }
  return (
    <li ref={entry} className={selected ? 'selected' : undefined}>
      <button
        type="button"
        className="file-row"
        data-scroll-id={item.id}
        aria-pressed={selected}
        aria-label={selecting ? `${selected ? 'Deselect' : 'Select'} ${name}` : undefined}
        disabled={selecting && full && !selected}
        onClick={() => {
          files.activate(item)
          keepInSight()
        }}
        onContextMenu={menu}
      >
        {selecting && <span className="file-check">{selected && <Icon name="check" />}</span>}
        <FilePicture item={item} inRow={!tile} />
        <span className="file-name">
          <strong title={name} dir="auto">
            {name}
          </strong>
          {favorite && (
            <span role="img" aria-label="Favorite">
              <Icon name="star" />
            </span>
          )}
          <small>{fileKindLabel(item)}</small>
        </span>
        <span className="file-size">{fileSizeText(item.size)}</span>
        <span className="file-date">{fileDateText(item.modified)}</span>
      </button>
      {isFolder && !selecting && (
        <IconButton
          name="ellipsis"
          label={`Details for ${name}`}
          onClick={() => {
            files.openDetails(item)
            keepInSight()
          }}
        />
      )}
    </li>
  )
})
