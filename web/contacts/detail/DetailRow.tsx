/*
 * Lays out an icon, a small label and the content, whose writing direction follows its own text,
 * not the page.
 */
import type { ReactNode } from 'react'
import { Icon, type IconName } from '../../ui/Icon.tsx'

interface DetailRowProps {
  icon: IconName
  label: string
  children: ReactNode
}

export function DetailRow({ icon, label, children }: DetailRowProps) {
  return (
    <div className="contact-row-detail">
      <Icon name={icon} />
      <small>{label}</small>
      <div dir="auto">{children}</div>
    </div>
  )
}
