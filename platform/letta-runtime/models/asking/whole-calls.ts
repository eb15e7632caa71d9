// Anthropic's interface gives an answer block by block. The library also hands over a call whose block never ended, with
// the arguments that had come until then: a path may lack its second half.

interface BlockEvent {
  type?: string
  index?: number
  content_block?: { type?: string }
}

export class WholeCalls {
  private readonly open = new Set<number | undefined>()
  private answers = 0
  private brokeOff = false

  read({ type, index, content_block }: BlockEvent): void {
    if (type === 'message_start') this.answers++
    else if (type === 'content_block_start') {
      this.brokeOff ||= this.open.has(index)
      if (content_block?.type === 'tool_use') this.open.add(index)
    }
    if (type === 'content_block_stop') this.open.delete(index)
  }

  /** A second answer in one stream begins where the first broke off. */
  get areWhole(): boolean {
    return this.open.size === 0 && this.answers < 2 && !this.brokeOff
  }
}
