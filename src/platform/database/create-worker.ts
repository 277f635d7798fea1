declare global {
  interface Window {
    /** A worker for the databases, which the page starts while the application is still on its way. */
    databaseWorker?: Worker;
  }
}

export function createDatabaseWorker(): Worker {
  const worker = window.databaseWorker;
  delete window.databaseWorker;

  return worker ?? new Worker(new URL('./database.worker', import.meta.url), { type: 'module', name: 'databases' });
}
