import { type MouseEvent, memo, useRef } from 'react'
import type { FileItem } from '../../../shared/files/files.ts'
import { menuItems } from '../../ui/action.ts'
import { openContextMenu } from '../../ui/context-menu.ts'
import { Icon } from '../../ui/Icon.tsx'
import { IconButton } from '../../ui/IconButton.tsx'
import { fileActions } from '../file-actions.ts'
import { displayName, fileDateText, fileKindLabel, fileSizeText } from '../file-texts.ts'
import { FileThumbnail } from '../thumbnails/FileThumbnail.tsx'
import { useFiles } from '../use-files.ts'

interface FileEntryProps {
  item: FileItem
  /** Whether the item is shown as a tile instead of a row. */
  tile: boolean
  /** While the user is selecting items, whether this one is selected. Otherwise, whether its details are open. */
  selected: boolean
  selecting: boolean
  /** No more items can be selected. */
  full: boolean
  favorite: boolean
}

export const FileEntry = memo(function FileEntry({ item, tile, selected, selecting, full, favorite }: FileEntryProps) {
  const files = useFiles()
  const name = displayName(item)
  const entry = useRef<HTMLLIElement>(null)
  const isFolder = item.kind === 'folder'
  const openMenu = (event: MouseEvent) => openContextMenu(event, menuItems(fileActions(files, item)))
  /** Opening the details makes the list narrower, which moves the tiles. */
  const keepVisible = () => {
    if (files.state.openItem?.id === item.id)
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
        onClick={(event) => {
          // The second click of a double click hits an item of the folder that the first one has opened.
          if (event.detail > 1 && !selecting) return
          files.activate(item)
          keepVisible()
        }}
        onContextMenu={openMenu}
      >
        {selecting && <span className="file-check">{selected && <Icon name="check" />}</span>}
        <FileThumbnail item={item} inRow={!tile} />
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
        <span className="file-date">
          <bdi>{fileDateText(item.modified)}</bdi>
        </span>
      </button>
      {isFolder && !selecting && (
        <IconButton
          name="ellipsis"
          label={`Details for ${name}`}
          onClick={() => {
            files.openDetails(item)
            keepVisible()
          }}
        />
      )}
    </li>
  )
})
