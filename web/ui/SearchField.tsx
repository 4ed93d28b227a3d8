import { type KeyboardEvent, type ReactNode, type RefObject, useRef } from 'react'
import { isComposing } from '../lib/is-composing.ts'
import { isTouchScreen } from '../lib/touch-screen.ts'
import { Icon } from './Icon.tsx'
import { IconButton } from './IconButton.tsx'
import './search-field.css'

interface SearchFieldProps {
  /** The accessible name, which says what is searched: "Search all mail". */
  label: string
  /** Shown instead of the label, if that is too long or too short. */
  placeholder?: string
  /** Describes what can be entered other than words. */
  hint?: string
  value: string
  onChange(value: string): void
  /** Called when the user presses Enter. */
  onEnter?(): void
  /** Called when the field loses the focus. */
  onLeave?(): void
  /** Lets others focus the field. */
  inputRef?: RefObject<HTMLInputElement | null>
  /** Buttons at the end of the field. */
  children?: ReactNode
}

/** The search field of a section. The "/" key moves the focus here. */
export function SearchField(props: SearchFieldProps) {
  const { label, placeholder = label, hint = label, value, onChange, onEnter, onLeave, inputRef, children } = props
  const ownRef = useRef<HTMLInputElement>(null)
  const input = inputRef ?? ownRef
  const clear = () => {
    onChange('')
    input.current?.focus()
  }
  const keyDown = ({ key, nativeEvent, currentTarget }: KeyboardEvent<HTMLInputElement>) => {
    if (key !== 'Enter' || isComposing(nativeEvent)) return
    onEnter?.()
    // Hides the keyboard of the screen, which covers the results.
    if (isTouchScreen()) currentTarget.blur()
  }
  return (
    <div role="search" className="global-search">
      <Icon name="search" />
      <input
        ref={input}
        type="search"
        maxLength={500}
        placeholder={placeholder}
        aria-label={label}
        title={`${hint} (/)`}
        aria-keyshortcuts="/"
        value={value}
        onChange={(event) => onChange(event.target.value)}
        onKeyDown={keyDown}
        onBlur={onLeave}
      />
      {value && <IconButton name="x" label="Clear search" className="search-clear" onClick={clear} />}
      {children}
    </div>
  )
}
