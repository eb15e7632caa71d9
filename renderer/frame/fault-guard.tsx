import { Component, type ReactNode } from 'react'
import { Button } from '../ui/button.tsx'
import { EmptyState } from '../ui/states/empty-state.tsx'

interface FaultGuardProps {
  /** What is shown: another place begins without the fault of the last one. */
  place: string
  children: ReactNode
}

interface FaultGuardState {
  place: string
  fault: unknown
}

/** A screen that can't be drawn says so, and the rest of the window goes on. */
export class FaultGuard extends Component<FaultGuardProps, FaultGuardState> {
  override state: FaultGuardState = { place: this.props.place, fault: null }

  static getDerivedStateFromError = (fault: unknown) => ({ fault })

  static getDerivedStateFromProps = ({ place }: FaultGuardProps, state: FaultGuardState) =>
    place === state.place ? null : { place, fault: null }

  override render() {
    const { fault } = this.state
    if (fault === null) return this.props.children
    return (
      <EmptyState
        title="This screen couldn't be shown"
        actions={<Button onClick={() => this.setState({ fault: null })}>Try again</Button>}
      >
        {String(fault)}
      </EmptyState>
    )
  }
}
