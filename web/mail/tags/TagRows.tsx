/*
 * Lists an account's tags as an indented tree with two uses. In the catalog, names can be dragged
 * and each row has buttons to move or hide its tag; otherwise, each row has a checkbox that
 * applies the tag to a message. Dragging, moving and hiding all pass onArrange a function that
 * builds the complete new list, so nothing is modified in place.
 */
import { type ComponentProps, type DragEvent, type MouseEvent, useState } from 'react'
import type { TagDefinition } from '../../../shared/mail/organizing.ts'
import type { MailMessage } from '../../api/message.ts'
import { IconButton } from '../../ui/IconButton.tsx'
import { tagColorStyle } from './tag-colors.ts'
import { flattenTagTree, moveTagBefore } from './tag-list.ts'

const INDENT = 14
/**
 * Caps the indentation at 5 * 14 = 70 pixels, however deep a tag is nested.
 */
const MAX_INDENTED_DEPTH = 5

interface TagRowsProps {
  tags: TagDefinition[]
  /**
   * Without a message, the checkboxes are unchecked.
   */
  message?: MailMessage
  inCatalog: boolean
  /**
   * Blocks editing and arranging, but not the checkboxes, which depend on taggable alone.
   */
  locked: boolean
  taggable: boolean
  onApply(keyword: string, value: boolean): void
  /**
   * Takes a function instead of a list, so that the receiver decides when the new list is built.
   */
  onArrange(change: () => TagDefinition[], fallbackError?: string): Promise<boolean>
  onEdit(tag: TagDefinition): void
}

/** Lists the tags, to apply them to a message or to arrange them in the catalog. */
export function TagRows(props: TagRowsProps) {
  const { tags, message, inCatalog, locked, taggable, onApply, onArrange, onEdit } = props
  /** The keyword of the tag before which the dragged one would be dropped. */
  const [target, setTarget] = useState<string>()
  // Has to come after useState, because React needs the same hooks to run in each render.
  if (tags.length === 0) return <p>No tags discovered yet. Create your first one below.</p>
  const drop = (event: DragEvent, target: string) => {
    // Keeps the browser from handling the dropped text itself, which in some browsers means
    // navigating to it.
    event.preventDefault()
    const dragged = event.dataTransfer.getData('text/plain')
    onArrange(() => moveTagBefore(tags, dragged, target), 'The tag could not be moved.')
  }
  // Rows get these handlers only in an unlocked catalog. Elsewhere they have none, so the browser
  // doesn't accept a drop.
  const dropTarget = (keyword: string) => ({
    onDragOver: (event: DragEvent) => {
      // Browsers refuse a drop by default. Without this call, the drop event would never fire.
      event.preventDefault()
      setTarget(keyword)
    },
    onDrop: (event: DragEvent) => drop(event, keyword),
  })
  return (
    <ul className="tag-rows">
      {flattenTagTree(tags).map(({ tag, depth }) => (
        <li
          key={tag.keyword}
          className={tag.keyword === target ? 'drop-before' : undefined}
          style={{ paddingInlineStart: Math.min(depth, MAX_INDENTED_DEPTH) * INDENT }}
          {...(inCatalog && !locked && dropTarget(tag.keyword))}
        >
          {inCatalog ? (
            // Not the whole row. Otherwise, a button is dragged instead of clicked if the mouse moves a little.
            <TagName
              tag={tag}
              draggable={!locked}
              onDragStart={({ dataTransfer }) => {
                dataTransfer.effectAllowed = 'move'
                // The drop handler reads the keyword back under this same type, so the two must
                // match.
                dataTransfer.setData('text/plain', tag.keyword)
              }}
              onDragEnd={() => setTarget(undefined)}
            />
          ) : (
            <label>
              <input
                type="checkbox"
                aria-label={`Apply tag ${tag.name}`}
                checked={message?.keywords[tag.keyword] === true}
                disabled={!taggable}
                onChange={(event) => onApply(tag.keyword, event.target.checked)}
              />
              <TagName tag={tag} />
            </label>
          )}
          <IconButton
            name="file-pen-line"
            label={`Edit tag ${tag.name}`}
            disabled={locked}
            onClick={() => onEdit(tag)}
          />
          {inCatalog && <ArrangeButtons tag={tag} tags={tags} locked={locked} onArrange={onArrange} />}
        </li>
      ))}
    </ul>
  )
}

/**
 * The remaining props carry the drag handlers. The class name is set after them, so a caller can't
 * replace it.
 */
function TagName({ tag: { name, color }, ...span }: { tag: TagDefinition } & ComponentProps<'span'>) {
  return (
    <span {...span} className="tag-name">
      <i className="tag-dot" style={tagColorStyle(color) as object} />
      <span dir="auto">{name}</span>
    </span>
  )
}

interface ArrangeButtonsProps extends Pick<TagRowsProps, 'tags' | 'locked' | 'onArrange'> {
  tag: TagDefinition
}

function ArrangeButtons({ tag, tags, locked, onArrange }: ArrangeButtonsProps) {
  const { keyword, name, hidden, parent = '' } = tag
  // Only tags with the same parent can trade places through the buttons. A missing parent is
  // treated as an empty one, so all top-level tags are siblings.
  const siblings = tags.filter((other) => (other.parent ?? '') === parent)
  // Compares by identity, so the tag must be the very object in the list, not a copy.
  const index = siblings.indexOf(tag)
  // Undefined at either end, which disables the button there. Moving down is done by putting the
  // next sibling before this tag: in a, b, c, moving b down puts c before b and gives a, c, b.
  const [above, below] = [siblings[index - 1], siblings[index + 1]]
  const toggleLabel = hidden ? 'Show' : 'Hide'
  /**
   * Keeps the focus on the button while its row moves. If the row can't move any further, the row's first enabled
   * button gets the focus.
   */
  const move = async ({ currentTarget: button }: MouseEvent<HTMLButtonElement>, change: () => TagDefinition[]) => {
    // The button was taken out of the event in the parameter list, because React clears
    // currentTarget once the handler has returned, and it is still needed after the await.
    const row = button.closest('li')
    await onArrange(change)
    // Has to be read after the await, since the row's new position decides whether the button is
    // disabled.
    const next = button.disabled ? row?.querySelector<HTMLElement>(':enabled') : button
    next?.focus()
  }
  // Showing a tag sets the flag to undefined instead of false, so JSON leaves it out and a visible
  // tag is stored without it.
  const toggle = () =>
    onArrange(() => tags.map((other) => (other === tag ? { ...other, hidden: hidden ? undefined : true } : other)))
  return (
    <>
      <IconButton
        name="chevron-up"
        label={`Move ${name} up`}
        disabled={locked || !above}
        onClick={(event) => above && move(event, () => moveTagBefore(tags, keyword, above.keyword))}
      />
      <IconButton
        name="chevron-down"
        label={`Move ${name} down`}
        disabled={locked || !below}
        onClick={(event) => below && move(event, () => moveTagBefore(tags, below.keyword, keyword))}
      />
      <button
        type="button"
        className="quiet"
        aria-label={`${toggleLabel} tag ${name} in sidebar`}
        disabled={locked}
        onClick={toggle}
      >
        {toggleLabel}
      </button>
    </>
  )
}
