import { type MouseEvent, type PointerEvent, useEffect, useRef, useState } from 'react'
import type { TagDefinition } from '../../../shared/mail/organising.ts'
import { tagColorStyle } from './tag-colors.ts'
import './tag-chips.css'

const LONGEST_SHOWN = 14

/** Open while the pointer or the focus is on it; a press keeps it open. */
type Expansion = 'no' | 'while near' | 'pinned'

/** The tags of a row: a fleck of colour that says its name. */
export function TagChips({ tags }: { tags: TagDefinition[] }) {
  const [first, ...others] = tags
  const group = useRef<HTMLDivElement>(null)
  const [expansion, setExpansion] = useState<Expansion>('no')
  const open = expansion !== 'no'

  useEffect(() => {
    if (!open) return
    const outside = ({ target }: Event) => {
      if (!group.current?.contains(target as Node)) setExpansion('no')
    }
    const pressed = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || event.defaultPrevented) return
      event.preventDefault()
      setExpansion('no')
    }
    document.addEventListener('pointerdown', outside, true)
    // After a menu or dialog that is open, but before the shortcuts of the page.
    document.body.addEventListener('keydown', pressed)
    return () => {
      document.removeEventListener('pointerdown', outside, true)
      document.body.removeEventListener('keydown', pressed)
    }
  }, [open])

  if (!first) return null
  const text = others.length > 0 ? `${first.name} +${others.length}` : first.name
  const enter = ({ pointerType }: PointerEvent) => {
    if (pointerType === 'mouse' && !open) setExpansion('while near')
  }
  const leave = () => {
    if (expansion === 'while near' && !group.current?.querySelector(':focus-visible')) setExpansion('no')
  }
  const press = (event: MouseEvent) => {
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
        title={text.length > LONGEST_SHOWN ? text : undefined}
        onPointerEnter={enter}
        onPointerLeave={leave}
        onFocus={() => expansion === 'no' && setExpansion('while near')}
        onBlur={() => setExpansion('no')}
        onClick={press}
      >
        {text}
      </button>
    </div>
  )
}
