import adsk.core
result={'jobs': adsk.core.Application.get().hasActiveJobs}
