import { type MouseEvent, type PointerEvent, useEffect, useRef, useState } from 'react'
import type { TagDefinition } from '../../../shared/mail/organizing.ts'
import { tagColorStyle } from './tag-colors.ts'
import './tag-chips.css'

/** Longer texts are cut off and get a tooltip. */
const MAX_VISIBLE_LENGTH = 14

/** "while near": expanded while the pointer or the focus is on it. "pinned": expanded by a click until the next one. */
type Expansion = 'no' | 'while near' | 'pinned'

/** A row's tags as a small strip of color that expands to show their names. */
export function TagChips({ tags }: { tags: TagDefinition[] }) {
  const [first, ...others] = tags
  const group = useRef<HTMLDivElement>(null)
  const [expansion, setExpansion] = useState<Expansion>('no')
  const open = expansion !== 'no'

  useEffect(() => {
    if (!open) return
    const handlePointerDown = ({ target }: Event) => {
      if (!group.current?.contains(target as Node)) setExpansion('no')
    }
    const handleKeyDown = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || event.defaultPrevented) return
      event.preventDefault()
      setExpansion('no')
    }
    document.addEventListener('pointerdown', handlePointerDown, true)
    // On the body, so that an open menu or dialog handles Escape first, but before the page's shortcuts do.
    document.body.addEventListener('keydown', handleKeyDown)
    return () => {
      document.removeEventListener('pointerdown', handlePointerDown, true)
      document.body.removeEventListener('keydown', handleKeyDown)
    }
  }, [open])

  if (!first) return null
  const text = others.length > 0 ? `${first.name} +${others.length}` : first.name
  const handlePointerEnter = ({ pointerType }: PointerEvent) => {
    if (pointerType === 'mouse' && !open) setExpansion('while near')
  }
  const handlePointerLeave = () => {
    if (expansion === 'while near' && !group.current?.querySelector(':focus-visible')) setExpansion('no')
  }
  const handleClick = (event: MouseEvent) => {
    event.stopPropagation()
    setExpansion(expansion === 'pinned' ? 'no' : 'pinned')
  }
  return (
    <div ref={group} role="group" aria-label="Message tags" className="tag-chips">
      <button
        type="button"
        className="tag-chip"
        style={tagColorStyle(first.color) as object}
        aria-label={others.length > 0 ? `${text}: ${tags.map(({ name }) => name).join(', ')}` : text}
        aria-expanded={open}
        title={text.length > MAX_VISIBLE_LENGTH ? text : undefined}
        onPointerEnter={handlePointerEnter}
        onPointerLeave={handlePointerLeave}
        onFocus={() => expansion === 'no' && setExpansion('while near')}
        onBlur={() => setExpansion('no')}
        onClick={handleClick}
      >
        {text}
      </button>
    </div>
  )
}
