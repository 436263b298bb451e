import adsk.core
a=adsk.core.Application.get()
result={'user': a.userName, 'id': a.userId}
