/*
 * Creates the atoms of one runtime on a shared bus and keeps them findable by id until they are
 * disposed. Each atom gets callbacks into the registry: its diagnostics land in one bounded list,
 * and its disposal takes it out of the table. Lists handed out are frozen copies, so a caller
 * can't change the table through them.
 */
import { BoundedList } from './bounded-list';
import type { EventBus } from './event-bus';
import {
  type AtomDiagnostic,
  type AtomOptions,
  type AtomSnapshot,
  createAtom,
  type StateAtom,
  StateAtomInitError,
} from './state-atom';

/**
 * The atoms that a program's runtime always holds: id to type of value. The program adds its own by declaring
 * them in this module.
 */
// biome-ignore lint/suspicious/noEmptyInterface: filled by the program
export interface AtomValues {}

const DIAGNOSTICS_CAPACITY = 64;

/** The runtime's table of its atoms. */
export class TypedAtomRegistry {
  private readonly atoms = new Map<string, StateAtom>();
  private readonly diagnostics = new BoundedList<AtomDiagnostic>(DIAGNOSTICS_CAPACITY);

  constructor(private readonly bus: EventBus) {}

  create<Value>(atomId: string, initialValue: Value, options?: AtomOptions<Value>): StateAtom<Value> {
    const note = (record: AtomDiagnostic) => {
      // The closure is shared by all reports of the atom, failed creation included, so a record
      // survives even where no atom came of it.
      this.diagnostics.push(record);
    };
    const atom = createAtom(this.bus, atomId, initialValue, options, {
      onDiagnostic: note,
      onCreationFailure: note,
      onDispose: (id) => this.atoms.delete(id),
    });
    // Reached only if `createAtom` returned; had it thrown, the table would be unchanged.
    this.atoms.set(atomId, atom as StateAtom);
    return atom;
  }

  get<Id extends keyof AtomValues>(atomId: Id): StateAtom<AtomValues[Id]>;
  get(atomId: string): StateAtom | undefined;
  get(atomId: string): StateAtom | undefined {
    return this.atoms.get(atomId);
  }

  list(): readonly StateAtom[] {
    return Object.freeze([...this.atoms.values()]);
  }

  snapshotAll(): readonly AtomSnapshot[] {
    return Object.freeze(this.list().map((atom) => atom.snapshot()));
  }

  disposeAll(): void {
    // Walks a copy, since a disposed atom deletes itself from the map meanwhile.
    for (const atom of this.list()) {
      try {
        atom.dispose();
      } catch {
        // The others still go.
      }
    }
    // Drops those too whose `dispose` threw before they were removed.
    this.atoms.clear();
  }

  getDiagnostics(): readonly AtomDiagnostic[] {
    return this.diagnostics.list();
  }

  setBatch(run: () => void): void {
    if (typeof run !== 'function') {
      throw new StateAtomInitError('TypedAtomRegistry.setBatch: fn must be a function.');
    }
    run();
  }
}

export function createTypedAtomRegistry(bus: EventBus): TypedAtomRegistry {
  if (!bus) throw new StateAtomInitError('createTypedAtomRegistry: bus is missing');
  return new TypedAtomRegistry(bus);
}
