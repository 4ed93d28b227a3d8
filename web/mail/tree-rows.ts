/** The rows of a tree that are not inside a collapsed one. */
export function visibleTreeRows<Row extends { depth: number }>(
  tree: readonly Row[],
  isCollapsed: (row: Row) => boolean,
): (Row & { hasChildren: boolean })[] {
  const visible: (Row & { hasChildren: boolean })[] = []
  let hiddenBelow = Number.POSITIVE_INFINITY
  tree.forEach((row, index) => {
    if (row.depth > hiddenBelow) return
    const hasChildren = (tree[index + 1]?.depth ?? 0) > row.depth
    hiddenBelow = hasChildren && isCollapsed(row) ? row.depth : Number.POSITIVE_INFINITY
    visible.push({ ...row, hasChildren })
  })
  return visible
}
