import type { CSSProperties, ReactNode } from 'react'
import { memoizeLast } from '../lib/memoize-last.ts'
import './avatar.css'

interface AvatarProps {
  name: string
  className?: string
  /** Shown instead of the initials: a photo or other letters. */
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

const getSegmenter = memoizeLast(() => new Intl.Segmenter())

/** Uses grapheme clusters, because some letters consist of several characters. */
function initials(name: string): string {
  const segmenter = getSegmenter()
  const words = name.split(' ', 2)
  return words.map((word) => segmenter.segment(word).containing(0)?.segment ?? '').join('')
}

/** Returns the same hue for the same name. */
function hueOf(name: string): number {
  let sum = 7
  for (const character of name) sum = (sum * 31 + character.codePointAt(0)!) % 360
  return sum
}
