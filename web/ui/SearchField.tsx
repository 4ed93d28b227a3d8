import { type ReactNode, type RefObject, useRef } from 'react'
import { Icon } from './Icon.tsx'
import { IconButton } from './IconButton.tsx'
import './search-field.css'

interface SearchFieldProps {
  /** What is searched: "Search all mail". */
  label: string
  /** In place of the label, where that would say too little or too much. */
  placeholder?: string
  /** What can be typed, where that is more than words. */
  hint?: string
  value: string
  onChange(value: string): void
  /** Enter: the user is done typing. */
  onEnter?(): void
  /** For who leads the focus here. */
  inputRef?: RefObject<HTMLInputElement | null>
  /** Buttons at its end. */
  children?: ReactNode
}

/** The search of a section, which "/" reaches. */
export function SearchField(props: SearchFieldProps) {
  const { label, placeholder = label, hint = label, value, onChange, onEnter, inputRef: given, children } = props
  const ownRef = useRef<HTMLInputElement>(null)
  const input = given ?? ownRef
  const clear = () => {
    onChange('')
    input.current?.focus()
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
        onKeyDown={({ key }) => key === 'Enter' && onEnter?.()}
      />
      {value && <IconButton name="x" label="Clear search" className="search-clear" onClick={clear} />}
      {children}
    </div>
  )
}
