export type PopoverPlacement = 'below' | 'above-end'

interface Area {
  left: number
  top: number
  width: number
  height: number
}

const MARGIN = 10
const DISTANCE = 7

/** Returns the visible part of the page. An on-screen keyboard or zooming makes it smaller than the window. */
export function visibleArea(): Area {
  const view = window.visualViewport
  if (!view) return { left: 0, top: 0, width: window.innerWidth, height: window.innerHeight }
  return { left: view.offsetLeft, top: view.offsetTop, width: view.width, height: view.height }
}

/** Limits a position so that something of this size keeps a margin on both sides. */
export function clampPosition(
  preferred: number,
  start: number,
  available: number,
  size: number,
  margin = MARGIN,
): number {
  return Math.max(start + margin, Math.min(preferred, start + available - size - margin))
}

export function placePopover(
  anchor: DOMRect,
  menu: { width: number; height: number },
  area: Area,
  placement: PopoverPlacement,
) {
  const isAbove = placement === 'above-end'
  const maxWidth = Math.max(1, area.width - 2 * MARGIN)
  const maxHeight = Math.max(1, isAbove ? anchor.top - area.top - MARGIN - DISTANCE : area.height - 2 * MARGIN)
  const width = Math.min(menu.width, maxWidth)
  const height = Math.min(menu.height, maxHeight)

  const preferredLeft = isAbove ? anchor.right - width : anchor.left
  const left = clampPosition(preferredLeft, area.left, area.width, width)
  const top = isAbove
    ? anchor.top - height - DISTANCE
    : clampPosition(anchor.bottom + DISTANCE, area.top, area.height, height)
  return { left, top, maxWidth, maxHeight }
}
