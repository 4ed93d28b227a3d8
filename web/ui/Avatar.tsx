import type { CSSProperties, ReactNode } from 'react'
import './avatar.css'

interface AvatarProps {
  name: string
  className?: string
  /** Shown in place of the initials: a photo, or other letters. */
  children?: ReactNode
}

export function Avatar({ name, className = '', children }: AvatarProps) {
  return (
    <span
      className={`avatar ${className}`.trimEnd()}
      style={{ '--avatar-hue': hueOf(name) } as CSSProperties}
      aria-hidden="true"
    >
      {children ?? initials(name)}
    </span>
  )
}

const letters = new Intl.Segmenter()

/** Whole letters: some are made of several characters. */
function initials(name: string): string {
  const words = name.split(' ', 2)
  return words.map((word) => letters.segment(word).containing(0)?.segment ?? '').join('')
}

/** The same person wears the same colour everywhere. */
function hueOf(name: string): number {
  let sum = 7
  for (const character of name) sum = (sum * 31 + character.codePointAt(0)!) % 360
  return sum
}
